import { asText } from '../../../common/text.ts'
import { withCommas } from '../widgets/format.ts'

/** "1 row", "200,000 rows". */
export const counted = (count: number, noun: string) =>
  `${withCommas(count)} ${noun}${count === 1 ? '' : 's'}`

/** A day is kept as its midnight in UTC, which tells a reader nothing. */
export const cellText = (value: unknown): string =>
  asText(value).replace(/^(\d{4}-\d\d-\d\d)T00:00:00\.000Z$/, '$1')
