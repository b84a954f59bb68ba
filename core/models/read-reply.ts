/** What features take out of a model's reply: models put words and fences around what they were asked for. */
import { readWrittenJson } from '../../common/json.ts'
import { plainRows } from '../../common/plain-rows.ts'
import { isTooDeep } from '../../common/shape.ts'
import { paragraphs } from '../../common/text.ts'

/** The record in a model's reply, else the list: so a list of one record reads as that record. */
export const jsonOf = (reply: string | null | undefined) => jsonBetween(reply ?? '', ['{}', '[]'])

/** The list in a model's reply, else the record. */
export const parseJsonLoose = (reply: string | null | undefined) => jsonBetween(reply ?? '', ['[]', '{}'])

/** What opens a text that stands in a fence as a whole, with the words ahead of it. */
const WRAPPING = /^(?:(?:(?!#)[^`\n]*\n)*```(?:markdown|md)|```(?=\n#))[ \t]*\n/i

/** "Here is the report:" above its title. */
const INTRODUCTION = /^[^#\n]*:\s*\n(?=# )/

/** A reply's Markdown, out of the fence that models like to put around a whole text and without their words around that. */
export function markdownOf(reply: string): string {
  const text = reply.replace(WRAPPING, '')
  if (text === reply) return reply.replace(INTRODUCTION, '')
  // Code blocks may follow the text, such as the JSON that was asked for behind a report.
  const fences = [...text.matchAll(/^```(.*)/gm)]
  while (fences.at(-2)?.[1].trim()) fences.length -= 2
  const { index: end = text.length, 0: closing = '' } = fences.at(-1) ?? {}
  const rest = text.slice(end + closing.length)
  return (text.slice(0, end) + (rest.includes('{') ? rest : '')).trim()
}

/** A reply that is one JSON record, with or without a fence around it. */
const ONLY_A_RECORD = /^(?:```\w*\s)?\s*\{.*\}\s*(?:```)?$/s

/** What was ordered as a text, also where a model has put that into the fields of a record. */
export function wordsOf(reply: string): string {
  const record = ONLY_A_RECORD.test(reply.trim()) && jsonBetween(reply, ['{}'])
  const filled = Object.entries(record || {}).filter(([, value]) => plainRows(value) !== plainRows(''))
  const rows = filled.map(([name, value], i) =>
    i || typeof value !== 'string' ? plainRows({ [name]: value }) : value,
  )
  return paragraphs(...rows) || markdownOf(reply)
}

/** The list under that key of the record in a model's reply, or the bare list that it gave instead. */
export function listIn(reply: string | null | undefined, key: string): unknown[] | undefined {
  const listed = (jsonOf(reply) as Record<string, unknown> | undefined)?.[key]
  // A list inside some other record is not the one that was asked for.
  const found = listed ?? (/^[^{]*\[/.test(reply ?? '') && parseJsonLoose(reply))
  return Array.isArray(found) ? found : undefined
}

const MARK = /^\s*(?:\d+[.)]|[-*•])\s+(?=\S)/

/** Small models write "1. …" where they were asked for a JSON list of texts. */
export const markedLines = (reply: string): string[] =>
  reply.split('\n').flatMap((line) => (MARK.test(line) ? line.replace(MARK, '').replaceAll('**', '') : []))

/** What stands from the first to the last bracket of a pair, such as "{}"; the pairs are tried in order. */
export function jsonBetween(text: string, brackets: string[]): object | undefined {
  for (const [open, close] of brackets) {
    const from = text.indexOf(open)
    if (from < 0) continue
    try {
      const value = readWrittenJson(text.slice(from, text.lastIndexOf(close) + 1)) as object
      if (!isTooDeep(value)) return value
    } catch {}
  }
}
