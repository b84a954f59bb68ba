import { timezoneOfChat } from '../../common/chats/timezone.ts'
import { isoDate } from '../../common/schedules/series.ts'
import { dateIn, defaultTimezone, instantOn } from '../../common/schedules/zones.ts'
import type { ToolContext } from '../../common/tools.ts'
import { optionalText } from './arguments.ts'

const DATE = /^\d{4}-\d\d-\d\d/

/** Where the person's clock is, as far as the chat tells. */
export const zoneOf = ({ app, chatId }: Pick<ToolContext, 'app' | 'chatId'>): string =>
  timezoneOfChat(app.store.getChat(chatId ?? '')) ?? defaultTimezone()

/** The day of a time there, as `YYYY-MM-DD`. */
export const dayAt = (zone: string, time: number): string => isoDate(dateIn(zone, time))

/** When a day begins and ends that a model names. */
export function dayIn(zone: string, date: unknown): { begins: number; ends: number } {
  const given = optionalText(date)
  const midnight = new Date(`${DATE.exec(given)?.[0]}T00:00Z`)
  if (Number.isNaN(midnight.getTime())) throw new Error(`"${given}" is no date. Write it as 2027-01-15.`)
  return { begins: instantOn(midnight, '00:00', zone), ends: instantOn(midnight, '00:00', zone, 1) - 1 }
}
