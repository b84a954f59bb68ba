import type {
  CalendarImport,
  CalendarOccurrence,
  ScheduleFields,
  ScheduleRecord,
} from '../../common/schedules/schedule.ts'
import { defaultTimezone } from '../../common/schedules/zones.ts'
import { api, post } from '../api/client.ts'
import { refresher } from './joined.ts'
import { keepSame } from './lists.ts'
import { type AppState, atStart, type GetState, onEvents, type Slice } from './state.ts'

/** How far the calendar reaches from today. */
export const DAYS_BACK = 30
export const DAYS_AHEAD = 60

interface SchedulesSlice {
  /** The next to run first. */
  schedules: ScheduleRecord[]
  /** Until the list has loaded, an empty one does not mean that there are no schedules. */
  schedulesLoaded: boolean
  calendarEvents: CalendarOccurrence[]
  refreshSchedules(): Promise<void>
  refreshCalendar(): Promise<void>
  /** Saves a schedule, as a new one without an id. */
  saveSchedule(fields: Partial<ScheduleFields>, id?: string): Promise<ScheduleRecord>
  pauseSchedule(id: string, paused: boolean): Promise<void>
  runSchedule(id: string): Promise<void>
  deleteSchedule(id: string): Promise<void>
  importCalendar(ics: string): Promise<CalendarImport>
  /** Takes back what an import has added. */
  undoImport(found: CalendarImport): Promise<void>
}

export const refreshBoth = (state: AppState) =>
  Promise.all([state.refreshSchedules(), state.refreshCalendar()])

/** Only the panel shows schedules, and loads them when it opens: a calendar may hold ten thousand runs. */
const isShown = ({ ui }: AppState) => ui.right === 'schedule'
const refreshIfShown = async (state: AppState) => isShown(state) && refreshBoth(state)
const onChange = (_data: unknown, _set: unknown, get: GetState) => void refreshIfShown(get())

atStart({ reload: refreshIfShown })
onEvents({
  'schedule.created': onChange,
  'schedule.updated': onChange,
  'schedule.removed': onChange,
  'schedule.run': onChange,
  'calendar.changed': (_data, _set, get) => void (isShown(get()) && get().refreshCalendar()),
})

function daysFromNow(days: number): number {
  const date = new Date()
  return date.setDate(date.getDate() + days)
}

export const schedules: Slice<SchedulesSlice> = (set, get) => {
  async function change(url: string, body?: object) {
    const reply = await post(url, body)
    void refreshIfShown(get())
    return reply
  }

  return {
    schedules: [],
    schedulesLoaded: false,
    calendarEvents: [],

    refreshSchedules: refresher(async () => {
      const fresh = await api<ScheduleRecord[]>('/api/schedules')
      set(({ schedules }) => ({ schedules: keepSame(schedules, fresh), schedulesLoaded: true }))
    }),
    refreshCalendar: refresher(async () => {
      const span = `from=${daysFromNow(-DAYS_BACK)}&to=${daysFromNow(DAYS_AHEAD)}`
      const { events } = await api<{ events: CalendarOccurrence[] }>(`/api/calendar?${span}`)
      set(({ calendarEvents }) => ({ calendarEvents: keepSame(calendarEvents, events) }))
    }),

    saveSchedule: (fields, id) => change(id ? `/api/schedules/${id}` : '/api/schedules', fields),
    pauseSchedule: (id, paused) => change(`/api/schedules/${id}/pause`, { paused }),
    runSchedule: (id) => change(`/api/schedules/${id}/run`),
    async deleteSchedule(id) {
      await change(`/api/schedules/${id}/remove`)
      get().offerUndo('Schedule deleted', () => change(`/api/schedules/${id}/bring-back`))
    },
    importCalendar: (ics) => change('/api/calendar/import', { ics, timezone: defaultTimezone() }),
    undoImport: ({ schedules }) =>
      change('/api/calendar/undo-import', { scheduleIds: schedules.map(({ id }) => id) }),
  }
}
