import { isRecord } from './records.ts'
import type { Appearance } from './settings.ts'

export const DEFAULT_APPEARANCE: Appearance = {
  accent: 'violet',
  contrast: false,
  font: 'system',
  density: 'comfortable',
  motion: 'auto',
}

export interface Accent {
  id: string
  label: string
  /** Its colour in the dark theme, and the text on a button of that colour. */
  dark: string
  darkFg: string
  light: string
  lightFg: string
}

/** Every colour reads with a contrast of at least 4.5:1 on its theme's background. */
export const ACCENTS: Accent[] = [
  { id: 'violet', label: 'Violet', dark: '#c4b5fd', darkFg: '#1e1b4b', light: '#5b21b6', lightFg: '#ffffff' },
  { id: 'indigo', label: 'Indigo', dark: '#a5b4fc', darkFg: '#172554', light: '#3730a3', lightFg: '#ffffff' },
  { id: 'teal', label: 'Teal', dark: '#5eead4', darkFg: '#042f2e', light: '#115e59', lightFg: '#ffffff' },
  { id: 'green', label: 'Green', dark: '#86efac', darkFg: '#052e16', light: '#166534', lightFg: '#ffffff' },
  { id: 'amber', label: 'Amber', dark: '#fcd34d', darkFg: '#451a03', light: '#78350f', lightFg: '#ffffff' },
  { id: 'coral', label: 'Coral', dark: '#fca5a5', darkFg: '#450a0a', light: '#9f1239', lightFg: '#ffffff' },
]

export interface Choice {
  id: string
  label: string
}

export const FONTS: Choice[] = [
  { id: 'system', label: 'System UI' },
  { id: 'serif', label: 'Serif reading' },
  { id: 'mono', label: 'Mono compact' },
]

export const DENSITIES: Choice[] = [
  { id: 'comfortable', label: 'Comfortable' },
  { id: 'compact', label: 'Compact' },
]

export const MOTIONS: Choice[] = [
  { id: 'auto', label: 'Auto' },
  { id: 'full', label: 'Full' },
  { id: 'reduced', label: 'Reduced' },
]

const SOFT_ALPHA = { dark: 0.14, light: 0.1 }

/** Makes any stored or sent value safe to use: known choices stay, everything else is the default. */
export function sanitizeAppearance(value: unknown): Appearance {
  const given = isRecord(value) ? value : {}
  const choose = (key: 'accent' | 'font' | 'density' | 'motion', choices: { id: string }[]) => {
    const id = typeof given[key] === 'string' && given[key].trim().toLowerCase()
    return choices.find((choice) => choice.id === id)?.id ?? DEFAULT_APPEARANCE[key]
  }
  return {
    accent: choose('accent', ACCENTS),
    contrast: given.contrast === true,
    font: choose('font', FONTS),
    density: choose('density', DENSITIES),
    motion: choose('motion', MOTIONS),
  }
}

export function accentById(id: unknown): Accent {
  return ACCENTS.find((accent) => accent.id === id) ?? ACCENTS[0]
}

/** Red, green and blue of a colour written with six hexadecimal digits. */
function channels(colour: string): number[] | undefined {
  const digits = /^#?([\da-f]{6})$/i.exec(colour.trim())?.[1]
  return digits === undefined
    ? undefined
    : [0, 2, 4].map((at) => Number.parseInt(digits.slice(at, at + 2), 16))
}

/** Relative luminance after WCAG 2; 0 for a colour that cannot be read. */
export function luminance(colour: string): number {
  const [red, green, blue] = (channels(colour) ?? [0, 0, 0]).map((channel) => {
    const share = channel / 255
    return share <= 0.03928 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4
  })
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue
}

/** From 1 (equal) to 21 (black on white). */
export function contrastRatio(a: string, b: string): number {
  const [darker, lighter] = [luminance(a), luminance(b)].sort((one, other) => one - other)
  return (lighter + 0.05) / (darker + 0.05)
}

export interface AccentVars {
  '--accent': string
  '--accent-fg': string
  '--accent-soft': string
}

export function accentVars(accentId: unknown, theme: unknown): AccentVars {
  const accent = accentById(accentId)
  const shade = theme === 'light' ? 'light' : 'dark'
  const rgb = channels(accent[shade])
  return {
    '--accent': accent[shade],
    '--accent-fg': accent[`${shade}Fg`],
    '--accent-soft': rgb ? `rgba(${[...rgb, SOFT_ALPHA[shade]].join(', ')})` : 'transparent',
  }
}

export const ACCENT_VARS: Record<string, { dark: AccentVars; light: AccentVars }> = Object.fromEntries(
  ACCENTS.map(({ id }) => [id, { dark: accentVars(id, 'dark'), light: accentVars(id, 'light') }]),
)
