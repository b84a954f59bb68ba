import { dateLocale } from '../../i18n/language.ts'

/** Empty for what is no time. */
function format(time: number | undefined, options: Intl.DateTimeFormatOptions): string {
  const date = new Date(time ?? Number.NaN)
  return Number.isNaN(date.getTime()) ? '' : date.toLocaleString(dateLocale(), options)
}

export const formatLocalDateTime = (time: number | undefined): string =>
  format(time, { dateStyle: 'medium', timeStyle: 'short' })

export const formatLocalDate = (time: number | undefined): string => format(time, { dateStyle: 'medium' })
