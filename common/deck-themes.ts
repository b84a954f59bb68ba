import type { ThemeId } from './decks.ts'

/** Each colour is six hexadecimal digits. */
export interface Theme {
  bg: string
  title: string
  body: string
  accent: string
  accent2: string
}

export const THEMES: Record<ThemeId, Theme> = {
  midnight: { bg: '0F172A', title: 'FFFFFF', body: 'E2E8F0', accent: '38BDF8', accent2: '818CF8' },
  light: { bg: 'FFFFFF', title: '111827', body: '374151', accent: '4F46E5', accent2: '0EA5E9' },
  forest: { bg: 'ECFDF5', title: '064E3B', body: '065F46', accent: '059669', accent2: '84CC16' },
  sunset: { bg: 'FFF7ED', title: '7C2D12', body: '9A3412', accent: 'EA580C', accent2: 'F59E0B' },
}
