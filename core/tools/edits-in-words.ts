import { plainRows } from '../../common/plain-rows.ts'
import { isRecord } from '../../common/records.ts'
import { asText } from '../../common/text.ts'

/** Edits of a document for the person who is asked whether they may be made: "Remove slide", with its number. */
export const editsInWords = (ops: unknown): string =>
  (Array.isArray(ops) ? ops : [ops]).map((edit) => plainRows(isRecord(edit) ? named(edit) : edit)).join('\n')

function named({ op, type, ...fields }: Record<string, unknown>): Record<string, unknown> {
  const name = asText(op ?? type)
  if (!name) return fields
  const shown = Object.entries(fields)
  return { [name]: Object.fromEntries(name.includes('slide') ? shown.map(fromOne) : shown) }
}

/** Models count slides from 0. Beside which one a new slide stands may also be said by a title, such as "2027". */
function fromOne([field, value]: [string, unknown]): [string, unknown] {
  const isIndex = ['index', 'slide'].includes(field) && /^\d+$/.test(asText(value))
  const isBeside = ['after', 'before'].includes(field) && typeof value === 'number'
  return isIndex || isBeside ? [field === 'index' ? 'number' : field, Number(value) + 1] : [field, value]
}
