import { dateLocale } from '../../i18n/language.ts'

const formats = new Map<string, Intl.DateTimeFormat>()

/** Making one takes longer than a row of a list, so they are kept: by language, and by zone for those who travel. */
function formatFor(date: Date, timeStyle?: 'short'): Intl.DateTimeFormat {
  const locale = dateLocale()
  const key = `${locale} ${date.getTimezoneOffset()} ${timeStyle}`
  const format = formats.get(key) ?? new Intl.DateTimeFormat(locale, { dateStyle: 'medium', timeStyle })
  formats.set(key, format)
  return format
}

/** Empty for what is no time. */
function inWords(time: number | undefined, timeStyle?: 'short'): string {
  const date = new Date(time ?? Number.NaN)
  return Number.isNaN(date.getTime()) ? '' : formatFor(date, timeStyle).format(date)
}

export const formatLocalDateTime = (time: number | undefined): string => inWords(time, 'short')

export const formatLocalDate = (time: number | undefined): string => inWords(time)
