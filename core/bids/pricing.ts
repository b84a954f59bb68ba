/** No price that the person did not give stands unmarked, whatever a model writes. */
import { csvCell, tableToCsv } from '../../common/chats/structured.ts'
import { lines, splitAt } from '../../common/text.ts'

const MARKER = '[CONFIRM]'
/** A marker within so many characters after a figure belongs to it. */
const MARKER_REACH = 12
const CODES =
  `EUR USD GBP CHF JPY CNY AUD CAD NZD SEK NOK DKK PLN CZK HUF RON INR BRL MXN ZAR SGD HKD KRW ILS AED
SAR THB TRY RUB UAH`.split(/\s+/)
const NAMES: Record<string, string> = {
  $: 'USD',
  '€': 'EUR',
  '£': 'GBP',
  '¥': 'JPY',
  euro: 'EUR',
  dollar: 'USD',
}
const CURRENCY = `(?:\\p{Sc}|[円圓원]|元(?![旦素件])|\\b(?:${CODES.join('|')}|[Ee]uros?|[Dd]ollars?|francs|zł|kr|Kč|Rs\\.?)(?![\\p{L}\\d]))`
/** With its thousands or millions: "$50k" is not "$50". Some countries part the thousands by blanks. */
const AMOUNT = `(?<![\\d.,])(?:\\d{1,3}(?:[ \u00a0\u202f'’]\\d{3}){1,4}(?!\\d)|\\d+)(?:[.,]\\d+)*(?:,[-–—])?(?:(?:[KkMm]|[Bb]n?| (?:thousand|million|billion))\\b)?`
const PRICE = new RegExp(
  `${CURRENCY}\\s?${AMOUNT}(?:\\s?${CURRENCY}(?!\\s?\\d))?|${AMOUNT}\\s?${CURRENCY}`,
  'gu',
)
/** A row has its price in a cell of its own, unlike "Total: $90, without tax". */
const PRICED_CELL = new RegExp(`, *"?(?:${PRICE.source}|\\[CONFIRM\\])`, 'u')
/** A cell of a CSV row: in double quotes, or up to the next comma. */
const CELL = / *"((?:[^"]|"")*)"|[^,]+/g

/** Marks every price that is not, as a whole, one of the notes. Doing it twice adds nothing. */
export function enforcePricingGuard(text: string, notes: string): string {
  const given = new Set(notes.match(PRICE)?.map(asSum))
  return text.replace(PRICE, (figure, at: number) => {
    const end = at + figure.length
    const isMarked = text.slice(end, end + MARKER_REACH).includes(MARKER)
    return isMarked || given.has(asSum(figure)) ? figure : `${figure} ${MARKER}`
  })
}

/** "€12,400" and "12,400 EUR" are one price. */
function asSum(figure: string): string {
  const amount = figure.match(new RegExp(AMOUNT, 'u'))![0]
  const [currency] = figure.replace(amount, ' ').trim().split(/\s+/)
  const name = currency.toLowerCase().replace(/s$/, '')
  return `${NAMES[name] ?? currency.toUpperCase()} ${amount.replace(/[\s'’]/g, '')}`
}

/** The rows that the model wrote beside its table; without those, the table's priced rows. */
export function pricingToCsv(pricing: string, notes: string): string {
  const all = enforcePricingGuard(pricing, notes).split(/\r?\n/)
  const header = all.findIndex((line) => /^\s*"?item"?,\S/i.test(line))
  const beside = rowsBeside(all, header)
  const table = all
    .filter(isPriced)
    .map((line) => splitAt('|', line))
    .filter((cells) => cells.length >= 2)
  // "Here is the table, as you asked:" has a comma as well.
  const priced = beside.filter((line) => PRICED_CELL.test(line)).length
  const isWhole = (header >= 0 && priced > 0) || priced >= table.length
  const isCsv = beside.some((line) => line.includes(',')) && isWhole
  return isCsv
    ? `${lines(...beside.map(withoutFormulas))}\n`
    : tableToCsv([['item', 'amount', 'notes'], ...table])
}

export const isPriced = (line: string): boolean => line.search(PRICE) >= 0 || line.includes(MARKER)

/** From the header that was asked for to the end of its fence, where there is one: models talk around it. */
function rowsBeside(all: string[], header: number): string[] {
  const end = all.findIndex((line, index) => index > header && /^\s*(\||```)/.test(line))
  const rows = header < 0 ? all : all.slice(header, end < 0 ? undefined : end)
  return rows.filter((line) => !/^\s*(\||```|$)/.test(line))
}

/** The items' words come from a stranger's tender. Every harmless cell stays as the model wrote it. */
const withoutFormulas = (row: string): string =>
  row.replace(CELL, (written, quoted?: string) => {
    const cell = csvCell(quoted?.replaceAll('""', '"') ?? written)
    return cell.startsWith(`"'`) ? cell : written
  })
