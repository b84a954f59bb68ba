/** Formats that a workbook made here keeps as they are given. Any other becomes the nearest of the plain ones. */
const IN_FRONT = ['$', '£', '¥', '₹']
const BEHIND = ['€', 'EUR', 'USD', 'GBP', 'CHF', 'SEK', 'NOK', 'DKK', 'PLN', 'CZK', 'kr', 'zł', 'Kč']

/** How amounts of a currency are shown. */
export const moneyFormat = (sign: string): string =>
  IN_FRONT.includes(sign) ? `"${sign}"#,##0.00` : `#,##0.00 "${sign}"`

export const DAY_FORMATS = [
  'dd.mm.yyyy',
  'dd/mm/yyyy',
  'dd-mm-yyyy',
  'm/d/yyyy',
  'm-d-yyyy',
  'mmm d, yyyy',
  'd mmm yyyy',
  'dddd',
  'ddd',
  'mmmm',
]

export const GIVEN_FORMATS = [
  ...DAY_FORMATS,
  'hh:mm',
  'hh:mm:ss',
  '[hh]:mm',
  '[hh]:mm:ss',
  ...[...IN_FRONT, ...BEHIND].map(moneyFormat),
]

/** Of a day, or a length of time that may exceed one. */
const TIME = /^(\[)?h+\]?:m+(:ss)?/i
/** `[$€-407]` names a currency and a country. `_€` is a gap as wide as that, behind numbers of any kind. */
const NAMED = /\[\$([^\]-]*)[^\]]*\]|_./g

/** The one of them that a number format asks for, however it is written. */
export function givenFormat(numFmt: string): string | undefined {
  const known = [numFmt, numFmt.toLowerCase()].find((format) => GIVEN_FORMATS.includes(format))
  if (known) return known
  const [isTime, isLength, seconds = ''] = TIME.exec(numFmt) ?? []
  if (isTime) return `${isLength ? '[hh]' : 'hh'}:mm${seconds}`
  const sign = currencyOf(numFmt)
  return sign && moneyFormat(sign)
}

/** The currency in which a number format shows amounts. */
export function currencyOf(numFmt: string): string | undefined {
  const plain = numFmt.replace(NAMED, '$1')
  return [...IN_FRONT, ...BEHIND].find((sign) => plain.includes(sign))
}
