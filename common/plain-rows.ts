import { upperFirst } from './text.ts'

/** Where a page begins a new line. */
const BREAK = /\r\n|[\n\v\f\r\u0085\u2028\u2029]/

/**
 * Nested values as a person reads them: a row for each field, with what lies in it indented below. Nothing is left out,
 * and no line of a text passes for another field.
 */
export function plainRows(value: unknown): string {
  if (!isFilled(value)) return plainValue(value)
  if (!Array.isArray(value)) return Object.entries(value).map(fieldRow).join('\n')
  if (isOneLine(value)) return value.map(plainValue).join(', ')
  return value.map((item) => `- ${indented(plainRows(item))}`).join('\n')
}

const fieldRow = ([name, value]: [string, unknown]) =>
  `${fieldName(name)}:${isOneLine(value) ? ' ' : '\n  '}${indented(plainRows(value))}`

const indented = (text: string) => text.split(BREAK).join('\n  ')

const isFilled = (value: unknown): value is object =>
  typeof value === 'object' && value !== null && Object.keys(value).length > 0

function plainValue(value: unknown): string {
  if (typeof value === 'boolean') return value ? 'yes' : 'no'
  return typeof value === 'object' || value === undefined || value === '' ? '(empty)' : String(value)
}

const isShort = (value: unknown) => !isFilled(value) && !BREAK.test(plainValue(value))

const isOneLine = (value: unknown): boolean =>
  Array.isArray(value)
    ? value.every((item) => isShort(item) && !plainValue(item).includes(','))
    : isShort(value)

/** What needs no quotes. With a colon, or a sign that nobody sees, a name could pass for another field. */
const PLAIN_NAME = /^[\p{L}\p{M}\p{N} _.,/$@#()+-]+$/u

/** "chat_id" and "chatId" are "Chat id"; what is written otherwise, such as "DB_HOST", stays. */
function fieldName(name: string): string {
  if (!PLAIN_NAME.test(name)) return JSON.stringify(name.split(BREAK).join(' '))
  if (!/^[a-z]\w*$/.test(name)) return name
  const words = name.replace(/(?<=[a-z\d])[A-Z](?![A-Z])/g, (letter) => ` ${letter.toLowerCase()}`)
  return upperFirst(words.replaceAll('_', ' '))
}
