import type { App } from '../../../common/app.ts'
import { isInstant, timezoneOf } from '../../../common/schedules/zones.ts'
import { is } from '../../../common/shape.ts'
import { toICS } from '../../schedules/ics/export.ts'
import { CALENDAR_EVENTS } from '../../schedules/reader-tasks.ts'
import { SCHEDULE_INPUT } from '../../schedules/validate.ts'
import { readInWorker } from '../../system/reader.ts'
import { rawReply } from '../reply.ts'
import type { Routes } from '../route.ts'

const CALENDAR_FILE = { ics: is.text, text: is.text, timezone: is.plain }

const SEEN = {
  seen: is.required(is.list(is.record({ id: is.required(is.text), dueAt: is.required(is.number) }))),
}

/** Of a member, `ids` would count as those of chats. */
const IMPORTED = { scheduleIds: is.required(is.list(is.text)) }

/** The super administrator sees every schedule (`owner`), but makes and changes only their own (`who`). */
export function registerScheduleRoutes({ open }: Routes, { schedules }: App): void {
  open('GET', '/api/schedules', ({ owner }) => schedules.list({ owner }))

  open('POST', '/api/schedules', SCHEDULE_INPUT, ({ body, who }) => schedules.create(body, who?.user))

  open('POST', '/api/schedules/:id', SCHEDULE_INPUT, ({ params, body, who }) =>
    schedules.update(params.id, body, who?.user),
  )

  open('POST', '/api/schedules/:id/pause', { paused: is.plain }, ({ params, body, who }) =>
    schedules.pause(params.id, body.paused !== false, who?.user),
  )

  open('POST', '/api/schedules/:id/run', ({ params, who }) => {
    schedules.runNow(params.id, who?.user).catch((error) => console.error('schedule fire', error))
    return { ok: true }
  })

  open('POST', '/api/schedules/:id/remove', ({ params, who }) => ({
    ok: schedules.remove(params.id, who?.user),
  }))

  open('POST', '/api/schedules/:id/bring-back', ({ params, who }) =>
    schedules.bringBack(params.id, who?.user),
  )

  open('GET', '/api/reminders', ({ who }) => schedules.unseen(who?.user ?? null))

  open('POST', '/api/reminders/seen', SEEN, ({ body, who }) => {
    schedules.markSeen(body.seen, who?.user ?? null)
    return { ok: true }
  })

  open('GET', '/api/calendar', async ({ query, owner }) => {
    const events = await schedules.calendarEvents({ from: query.get('from'), to: query.get('to'), owner })
    const unusable = ['from', 'to'].find((name) => !isInstant(Number(query.get(name))))
    return {
      events,
      ...(unusable && { warning: `"${unusable}" is not a time in milliseconds and was ignored.` }),
    }
  })

  open('GET', '/api/calendar.ics', ({ owner }) =>
    rawReply({ raw: toICS(schedules.list({ owner })), type: 'text/calendar; charset=utf-8' }),
  )

  open('POST', '/api/calendar/import', CALENDAR_FILE, async ({ body, who }) => {
    const file = { text: body.ics || body.text || '', timezone: timezoneOf(body.timezone) }
    const found = await schedules.importAll(await readInWorker(CALENDAR_EVENTS, file), who?.user)
    return { created: found.schedules.length, ...found }
  })

  open('POST', '/api/calendar/undo-import', IMPORTED, ({ body, who }) => ({
    removed: schedules.removeAll(body.scheduleIds, who?.user),
  }))
}
