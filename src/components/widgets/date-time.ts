import { dateLocale } from '../../i18n/language.ts'

/** Empty for what is no time. */
export function formatLocalDateTime(time: number | undefined): string {
  const date = new Date(time ?? Number.NaN)
  return Number.isNaN(date.getTime())
    ? ''
    : date.toLocaleString(dateLocale(), { dateStyle: 'medium', timeStyle: 'short' })
}
