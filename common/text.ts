const HEAD_SHARE = 0.7

/**
 * Keeps the first 70 % and the last 30 % of `max` characters, with a note of what is missing between them;
 * `missing` counts what a long text lacks there already.
 */
export function truncate(value: unknown, max: number, missing = 0): string {
  const text = String(value ?? '')
  if (text.length <= max) return text
  const head = Math.floor(HEAD_SHARE * max)
  const tail = max - head
  const cut = text.length - max + missing
  return `${text.slice(0, head)}\n\n…[${cut} characters cut]…\n\n${tail ? text.slice(-tail) : ''}`
}

const CUT_NOTE = /\n\n…\[(\d+) characters cut\]…\n\n/g

/** Truncates a text that may have been cut before: its note counts all that is missing, and stands once. */
export function truncateAgain(text: string, max: number): string {
  const head = Math.floor(HEAD_SHARE * max)
  for (const { 0: note, 1: missing, index } of text.matchAll(CUT_NOTE)) {
    const rest = text.slice(0, index) + text.slice(index + note.length)
    const isInGap = rest.length > max && index >= head && rest.length - index >= max - head
    if (isInGap) return truncate(rest, max, Number(missing))
  }
  return truncate(text, max)
}

/** How many characters a text lacks that was truncated. */
export const countCut = (text: string): number =>
  Array.from(text.matchAll(CUT_NOTE), ([, missing]) => Number(missing)).reduce((all, one) => all + one, 0)

/** Reads whatever JSON holds where a text was asked for: lists and records as JSON, nothing as empty. */
export const asText = (value: unknown): string =>
  typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value ?? '')

/** What is no text counts as left out. */
export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')

export const trimmed = (value: unknown): string => textOf(value).trim()

/** Every run of white space, line breaks too, becomes one space. */
export const oneLine = (text: string): string => text.replace(/\s+/g, ' ').trim()

/** A name or a title from outside: one line of at most `max` characters. */
export const cleanLine = (value: unknown, max: number): string =>
  oneLine(asText(value)).slice(0, max).trimEnd()

/** At most `length` characters, of which the last is "…" where the text was longer. */
export const cutEnd = (text: string, length: number): string =>
  text.length > length ? `${text.slice(0, length - 1).trimEnd()}…` : text

/** Anything as a text on one line, cut like `cutEnd`. */
export const cutLine = (value: unknown, length: number): string => cutEnd(oneLine(asText(value)), length)

/** A piece of a text, with "…" at each end where the text goes on. */
export const excerpt = (text: string, start: number, end: number): string =>
  `${start > 0 ? '…' : ''}${text.slice(Math.max(0, start), end)}${end < text.length ? '…' : ''}`

/** 'Changed "Gym": Go swimming', with those of its texts that were not there before. */
export function toldChange(what: string, now: unknown[], before: unknown[] = []): string {
  const news = now.filter((text) => text && !before.includes(text))
  return news.length ? `${what}: ${news.join('; ')}` : what
}

/** A text to compare by: equal for two that differ only in case and spacing. */
export const comparable = (text: string): string => oneLine(text).toLowerCase()

/** The pieces of a text, or the items of a list, as trimmed texts without the empty ones. */
export const splitAt = (separator: string, value: unknown): string[] =>
  (Array.isArray(value) ? value : String(value ?? '').split(separator))
    .map((piece) => String(piece ?? '').trim())
    .filter(Boolean)

export const lowerFirst = (text: string): string => text.charAt(0).toLowerCase() + text.slice(1)
export const upperFirst = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1)

/** "1 step", "2 steps". */
export const countNoun = (count: number, noun: string): string =>
  `${count} ${noun}${count === 1 ? '' : noun.endsWith('ch') ? 'es' : 's'}`

type Optional = string | false | null | undefined

/** The parts of a prompt or a report that apply, with an empty line between two, or one to a line. */
export const paragraphs = (...parts: Optional[]): string => parts.filter(Boolean).join('\n\n')
export const lines = (...parts: Optional[]): string => parts.filter(Boolean).join('\n')

/** The facts that apply, in one line with dots between them. */
export const factsLine = (...facts: unknown[]): string => facts.filter(Boolean).join(' · ')
