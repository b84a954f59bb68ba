import { expect, test } from 'vitest'
import {
  ACCENT_VARS,
  ACCENTS,
  accentVars,
  contrastRatio,
  DEFAULT_APPEARANCE,
  sanitizeAppearance,
} from '../../common/appearance.ts'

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

test('every accent is readable on its theme', () => {
  expect(contrastRatio('#000000', 'ffffff')).toBeCloseTo(21)
  expect(contrastRatio('#fff', '#000000')).toBe(1)
  for (const accent of ACCENTS) {
    expect(contrastRatio(accent.dark, '#0b0d12')).toBeGreaterThan(7)
    expect(contrastRatio(accent.light, '#ffffff')).toBeGreaterThan(7)
    expect(contrastRatio(accent.dark, accent.darkFg)).toBeGreaterThan(4.5)
  }
})

test('accent colours become style variables', () => {
  expect(accentVars('pink', 'sepia')).toEqual({
    '--accent': '#c4b5fd',
    '--accent-fg': '#1e1b4b',
    '--accent-soft': 'rgba(196, 181, 253, 0.14)',
  })
  expect(ACCENT_VARS.coral.light['--accent-soft']).toBe('rgba(159, 18, 57, 0.1)')
})
