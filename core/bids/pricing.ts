/** No price that the person did not give stands unmarked, whatever a model writes. */
import { tableToCsv } from '../../common/chats/structured.ts'
import { lines, splitAt } from '../../common/text.ts'

const MARKER = '[CONFIRM]'
/** A marker within so many characters after a figure belongs to it. */
const MARKER_REACH = 12
const DOLLARS = /\$\d+(?:[.,]\d+)*/g

/** Marks every dollar figure that is not, as a whole, one of the notes. Doing it twice adds nothing. */
export function enforcePricingGuard(text: string, notes: string): string {
  const given = new Set(notes.match(DOLLARS))
  return text.replace(DOLLARS, (figure, at: number) => {
    const end = at + figure.length
    const isMarked = text.slice(end, end + MARKER_REACH).includes(MARKER)
    return isMarked || given.has(figure) ? figure : `${figure} ${MARKER}`
  })
}

/** The rows that the model wrote beside its table; without those, the table's priced rows. */
export function pricingToCsv(pricing: string, notes: string): string {
  const all = enforcePricingGuard(pricing, notes).split(/\r?\n/)
  const beside = all.filter((line) => !/^\s*(\||```|$)/.test(line))
  if (beside.some((line) => line.includes(','))) return `${lines(...beside)}\n`
  const rows = all
    .filter((line) => line.includes('$') || line.includes(MARKER))
    .map((line) => splitAt('|', line))
    .filter((cells) => cells.length >= 2)
  return tableToCsv([['item', 'amount', 'notes'], ...rows])
}
