import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { ACCENTS, DEFAULT_APPEARANCE, sanitizeAppearance } from '../../common/appearance.ts'

test('only known choices survive', () => {
  for (const value of [undefined, 'teal', ['teal'], { accent: 5, font: null }])
    expect(sanitizeAppearance(value)).toEqual(DEFAULT_APPEARANCE)
  const given = {
    accent: ' Teal ',
    font: 'MONO',
    density: 'cozy',
    motion: 'reduced',
    contrast: 'true',
    theme: 'x',
  }
  expect(sanitizeAppearance(given)).toEqual({
    accent: 'teal',
    contrast: false,
    font: 'mono',
    density: 'comfortable',
    motion: 'reduced',
  })
})

/** Relative luminance after WCAG 2. */
function luminance(colour: string): number {
  const [red, green, blue] = [1, 3, 5].map((at) => {
    const share = Number.parseInt(colour.slice(at, at + 2), 16) / 255
    return share <= 0.03928 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4
  })
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue
}

function contrastRatio(a: string, b: string): number {
  const [darker, lighter] = [luminance(a), luminance(b)].sort((one, other) => one - other)
  return (lighter + 0.05) / (darker + 0.05)
}

test('every accent is readable on its theme', () => {
  expect(contrastRatio('#000000', '#ffffff')).toBeCloseTo(21)
  for (const accent of ACCENTS) {
    expect(contrastRatio(accent.dark, '#0b0d12')).toBeGreaterThan(7)
    expect(contrastRatio(accent.light, '#ffffff')).toBeGreaterThan(7)
    expect(contrastRatio(accent.dark, accent.darkFg)).toBeGreaterThan(4.5)
  }
})

test('the stylesheet shows the accents that are proven readable', () => {
  const styles = readFileSync(new URL('../../src/styles/look.css', import.meta.url), 'utf8')
  for (const { dark, light, darkFg, lightFg } of ACCENTS) {
    for (const colour of [dark, light]) expect(styles).toContain(`--accent: ${colour};`)
    for (const colour of [darkFg, lightFg]) expect(styles).toContain(`--accent-fg: ${colour};`)
  }
})
