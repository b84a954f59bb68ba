import { breather } from '../system/breather.ts'
import { rawReply } from './reply.ts'

/**
 * JSON with a list of thousands of big records, put into words in slices: in one go that holds the event loop
 * for a quarter of a second. The reply is the list itself, or a record that has it beside other fields.
 */
export async function longListReply(list: Iterable<unknown>, within?: { field: string; beside: object }) {
  const record = within && JSON.stringify({ ...within.beside, [within.field]: [] })
  const pieces = [Buffer.from(record ? record.slice(0, -']}'.length) : '[')]
  const breathe = breather()
  let separator = ''
  for (const item of list) {
    pieces.push(Buffer.from(separator + JSON.stringify(item)))
    separator = ','
    await breathe()
  }
  pieces.push(Buffer.from(record ? ']}' : ']'))
  return rawReply({ raw: Buffer.concat(pieces), type: 'application/json' })
}
