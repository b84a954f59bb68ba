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

/** Reads JSON from a text that may wrap one record in words or code fences. */
export function safeJson<T = any>(value: unknown, fallback: T = {} as T): T {
  if (!value) return fallback
  if (typeof value === 'object') return value as T
  const text = String(value)
  const record = text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1)
  for (const candidate of [text, record]) {
    try {
      return JSON.parse(candidate)
    } catch {}
  }
  return fallback
}

/** The system's codes for a disk without room, and for a person who has used up their share of it. */
const DISK_FULL = ['ENOSPC', 'EDQUOT']

export function errorText(error: unknown): string {
  if (!error) return 'Unknown error'
  if (typeof error === 'string') return error
  const { message, code, cause } = error as { message?: string; code?: string; cause?: unknown }
  // `fetch` hides its reason in the cause; a host with several addresses fails with a code alone.
  if (message === 'fetch failed' && cause) return errorText(cause)
  if (code && DISK_FULL.includes(code)) return 'The disk is full. Make room on it, then try again.'
  if (code === 'EROFS') return 'Nothing can be saved there: the disk or folder can only be read.'
  return message || code || String(error)
}

/** Reads whatever JSON holds where a text was asked for: lists and records as JSON, nothing as empty. */
export const asText = (value: unknown): string =>
  typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value ?? '')

/** What is no text counts as left out. */
export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')

export const trimmed = (value: unknown): string => textOf(value).trim()

/** Every run of white space, line breaks too, becomes one space. */
export const oneLine = (text: string): string => text.replace(/\s+/g, ' ').trim()

/** How models break a line within a cell; in code it stands for itself. */
const CODE_OR_BREAK = /(`[^`]+`)|<br *\/?>/gi

const TABLE_ROW = /^\s*\|.+\|\s*$/

/** Whether a line stands between bars, as those of a Markdown table do. */
export const isTableRow = (line: string): boolean => TABLE_ROW.test(line)

/** The cells of a row in a Markdown table, in which `\|` is a bar of the text. */
export const tableCells = (row: string): string[] =>
  row
    .trim()
    .replace(/^\||(?<!\\)\|$/g, '')
    .split(/(?<!\\)\|/)
    .map((cell) =>
      cell
        .trim()
        .replaceAll('\\|', '|')
        .replace(CODE_OR_BREAK, (_, code) => code ?? '\n'),
    )

const LONGEST_LINE = 800
/** The marks of headings, quotes, lists, rules, table edges, emphasis and code; "2 * 3" keeps its star. */
const MARKS = /^ *(?:#{1,6}|[-*+>]) +|^[|: -]+$|^\| *| *\|$|\*{2,}|(?<!\w)\*(?=\S)|(?<=\S)\*(?!\w)|`+/gm

/** A block of code, a diagram or a chart, also one that is cut off. */
const CODE_BLOCK = /^ *(`{3,}|~{3,})[^`\n]*$[\s\S]*?(?:^ *\1.*$|(?![\s\S]))/gm

/** A Markdown text in pieces, of which every second is a block of code with its fences. */
export function codeApart(markdown: string): string[] {
  const pieces: string[] = []
  let done = 0
  for (const { 0: code, index } of markdown.matchAll(CODE_BLOCK)) {
    pieces.push(markdown.slice(done, index), code)
    done = index + code.length
  }
  return [...pieces, markdown.slice(done)]
}

const BETWEEN_FENCES = /^(`{3,}|~{3,})[^`\n]*(?:\n|$)([\s\S]*?)(?:(?<=\n) *\1.*)?$/

/** What stands between the fences, if the text is a block of code. */
export const codeIn = (text: string): string | undefined => BETWEEN_FENCES.exec(text)?.[2].trimEnd()

/** The beginning of a Markdown text, as one plain line; its code only where nothing else is said. */
export function plainLine(markdown: string): string {
  const start = markdown.slice(0, LONGEST_LINE)
  const lineOf = (text: string) => oneLine(text.replace(MARKS, ''))
  return lineOf(start.replace(CODE_BLOCK, '')) || lineOf(start)
}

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

/** A text to compare by: equal for two that differ only in case and spacing. */
export const comparable = (text: string): string => oneLine(text).toLowerCase()

/** The pieces of a text, or the items of a list, as trimmed texts without the empty ones. */
export const splitAt = (separator: string, value: unknown): string[] =>
  (Array.isArray(value) ? value : String(value ?? '').split(separator))
    .map((piece) => String(piece ?? '').trim())
    .filter(Boolean)

/** A Markdown code block whose fence is longer than any run of backticks in the code. */
export function codeBlock(code: string, language = ''): string {
  const longest = (code.match(/`{3,}/g) ?? []).reduce((most, run) => Math.max(most, run.length), 2)
  const fence = '`'.repeat(longest + 1)
  return `${fence}${language}\n${code}\n${fence}`
}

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
