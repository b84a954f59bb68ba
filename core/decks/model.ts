/** What a deck may hold. A person's deck that breaks a rule is refused; a model's is repaired (`clamp`). */
import {
  DEFAULT_THEME,
  type DeckContent,
  type DeckSlide,
  type DeckSource,
  LAYOUTS,
  MAX_SLIDES,
  THEME_IDS,
  type ThemeId,
} from '../../common/decks.ts'
import { uid } from '../../common/ids.ts'
import { isTableRow, tableCells } from '../../common/markdown.ts'
import { withoutBullet } from '../../common/marked-text.ts'
import { isRecord, itemsOf } from '../../common/records.ts'
import { oneLine } from '../../common/text.ts'

const MAX_BULLETS = 8
export const MAX_TITLE = 120
export const MAX_AUDIENCE = 200
export const MAX_GOAL = 500
const MAX_BULLET = 300
const MAX_NOTES = 2000
const MAX_SOURCE_ID = 128
export const MAX_SOURCE_TEXT = 8000

/** Models also write a bullet as `{ text: … }` and notes as a list: of these the words are kept. */
export function textWithin(value: unknown): string {
  if (typeof value !== 'object' || value === null) return String(value ?? '')
  return Object.values(value).map(textWithin).join(' ')
}

export const singleLine = (value: unknown, max: number) => oneLine(textWithin(value)).slice(0, max)

export function normalizeTheme(value: unknown, clamp: boolean): ThemeId {
  const theme = THEME_IDS.find((id) => id === textWithin(value).trim().toLowerCase())
  if (!theme && !clamp)
    throw new Error(`Unknown theme "${textWithin(value)}". Use one of: ${THEME_IDS.join(', ')}`)
  return theme ?? DEFAULT_THEME
}

/** A deck knows no tables: each row becomes a line of its own, without the bars. */
function withoutTable(bullet: unknown): unknown[] {
  const lines = textWithin(bullet).split('\n')
  if (!lines.every(isTableRow)) return [bullet]
  return lines.map((row) =>
    tableCells(row)
      .filter((cell) => /[^\s:-]/.test(cell))
      .join(' · '),
  )
}

/** A deck without a title or without slides is beyond repair. */
export function validateDeck(input: unknown, { clamp = false } = {}): DeckContent {
  if (!isRecord(input)) throw new Error('Deck must be an object.')
  const title = singleLine(input.title, MAX_TITLE)
  if (!title) throw new Error('Deck title is required.')
  const theme = normalizeTheme(input.theme || DEFAULT_THEME, clamp)

  const { slides } = input
  if (!Array.isArray(slides)) throw new Error('Deck must have a slides array.')
  if (!slides.length) throw new Error('Deck must have at least one slide.')
  if (slides.length > MAX_SLIDES && !clamp) throw new Error(`Deck must have at most ${MAX_SLIDES} slides.`)

  return {
    title,
    audience: singleLine(input.audience, MAX_AUDIENCE),
    goal: singleLine(input.goal, MAX_GOAL),
    theme,
    slides: slides.slice(0, MAX_SLIDES).map((slide, i) => validateSlide(slide, i + 1, clamp)),
    source: validateSource(input.source),
  }
}

function validateSlide(input: unknown, number: number, clamp: boolean): DeckSlide {
  if (typeof input !== 'object' || input === null) throw new Error(`Slide ${number} must be an object.`)
  const slide = input as Record<string, unknown>
  const insist = (holds: unknown, otherwise: string) => {
    if (!holds && !clamp) throw new Error(`Slide ${number} ${otherwise}`)
  }

  const title = singleLine(slide.title, MAX_TITLE)
  insist(title, 'title is required.')

  insist(Array.isArray(slide.bullets), 'bullets must be an array.')
  const given = typeof slide.bullets === 'string' ? slide.bullets.split('\n') : itemsOf(slide.bullets)
  const bullets = given
    .flatMap(withoutTable)
    .map((bullet) => withoutBullet(singleLine(bullet, MAX_BULLET)))
    .filter(Boolean)
  insist(bullets.length <= MAX_BULLETS, `must have at most ${MAX_BULLETS} bullets.`)

  const wanted = slide.layout || (number === 1 ? 'title' : 'title-content')
  const layout = LAYOUTS.find((name) => name === wanted)
  insist(layout, `has an invalid layout "${textWithin(wanted)}". Use one of: ${LAYOUTS.join(', ')}`)

  return {
    id: typeof slide.id === 'string' && slide.id ? slide.id : uid('s_'),
    title: title || `Slide ${number}`,
    bullets: bullets.slice(0, MAX_BULLETS),
    notes: textWithin(slide.notes).replaceAll('\r\n', '\n').trim().slice(0, MAX_NOTES),
    layout: layout ?? 'title-content',
  }
}

export function validateSource(input: unknown): DeckSource {
  const { type, chatId, fileId, text } = isRecord(input) ? input : ({} as Record<string, unknown>)
  const source: DeckSource = { type: type === 'chat' || type === 'file' ? type : 'request' }
  if (chatId) source.chatId = textWithin(chatId).slice(0, MAX_SOURCE_ID)
  if (fileId) source.fileId = textWithin(fileId).slice(0, MAX_SOURCE_ID)
  if (text) source.text = textWithin(text).slice(0, MAX_SOURCE_TEXT)
  return source
}
