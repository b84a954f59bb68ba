/** The blanks of a template, written `{{name}}`. Four opening braces stand for two, and begin no blank. */

const PLACEHOLDER = /\{\{(?! *\}\})([\w -]{1,40})\}\}/g
const ESCAPE = /(\{\{\{\{(?:[^{}]*\}\}\}\})?)/

/** Values that each name the next blank twice double the text with every step. */
const MAX_FILLED_CHARS = 1_000_000

export type TemplateValues = Record<string, unknown>

const nameOf = (inside: string) => inside.trim().replace(/ +/g, ' ')
const keyOf = (name: string) => nameOf(name).toLowerCase()

/** What stands between escapes at the even places, the escapes at the odd ones. */
const piecesOf = (body: string) => body.split(ESCAPE)
const isEscape = (at: number) => at % 2 === 1

const namesIn = (pieces: string[]) =>
  pieces.flatMap((piece, at) =>
    isEscape(at) ? [] : Array.from(piece.matchAll(PLACEHOLDER), ([, inside]) => nameOf(inside)),
  )

export const placeholderOf = (name: string) => `{{${name}}}`

/** Each name once, whatever its case, as it was first written. */
export const extractVariables = (body: string): string[] =>
  Array.from(Map.groupBy(namesIn(piecesOf(body)), keyOf).values(), ([first]) => first)

const missing = (name: string) => new Error(`Missing value for "${placeholderOf(name)}".`)

/** Never gives a text with a blank left in it, not even one that a value brought in. */
export function renderTemplate(body: string, values: TemplateValues = {}): string {
  if (!body.trim()) throw new Error('Template body is empty.')
  const given = new Map(Object.entries(values).map(([name, value]) => [keyOf(name), String(value ?? '')]))
  let pieces = piecesOf(body)
  let filled = 0
  for (const name of extractVariables(body)) {
    const value = given.get(keyOf(name))
    if (!value?.trim()) throw missing(name)
    const fill = (whole: string, inside: string) => {
      if (keyOf(inside) !== keyOf(name)) return whole
      filled += value.length
      if (filled > MAX_FILLED_CHARS) throw new Error('The filled template is too long. Use shorter values.')
      return value
    }
    pieces = pieces.map((piece, at) => (isEscape(at) ? piece : piece.replace(PLACEHOLDER, fill)))
  }
  const [left] = namesIn(pieces)
  if (left) throw missing(left)
  return pieces.map((piece, at) => (isEscape(at) ? piece.slice(2).replace('}}}}', '}}') : piece)).join('')
}
