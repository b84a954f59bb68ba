/** The slide decks of Deck Studio. */

export const MAX_SLIDES = 30
export const DEFAULT_SLIDES = 8

export const LAYOUTS = ['title', 'title-content', 'section'] as const
export type Layout = (typeof LAYOUTS)[number]

export const THEME_IDS = ['midnight', 'light', 'forest', 'sunset'] as const
export type ThemeId = (typeof THEME_IDS)[number]
export const DEFAULT_THEME: ThemeId = 'midnight'

export const THEME_LABELS: Record<ThemeId, string> = {
  midnight: 'Midnight',
  light: 'Studio Light',
  forest: 'Forest',
  sunset: 'Sunset',
}

export interface DeckSlide {
  id: string
  title: string
  bullets: string[]
  /** Notes for the speaker. */
  notes: string
  layout: Layout
}

/** Where the material came from. Nothing reads it back. */
export interface DeckSource {
  type: 'chat' | 'file' | 'request'
  chatId?: string
  fileId?: string
  text?: string
}

/** What a person or a model writes. */
export interface DeckContent {
  title: string
  audience: string
  goal: string
  theme: ThemeId
  slides: DeckSlide[]
  source: DeckSource
}

export interface Deck extends DeckContent {
  id: string
  /** The web user who made the deck. */
  owner: string | null
  createdAt: number
  updatedAt: number
}

export interface NewDeck extends Deck {
  /** What went wrong while the deck was written. */
  note?: string
}
