/** Reminders as models write them: are they taken, and when do they ring next? */
import type { Reply } from '../outside.ts'
import { dayIn as day, type Person } from '../program.ts'

const at = `${day(6)}T09:00`

/** What stands under `recurrence`. */
// biome-ignore format: each use is a line
const NEW: Record<string, unknown> = {
  'once': { kind: 'once', at },
  'once, with date and time': { kind: 'once', date: day(6), time: '09:00' },
  'once, with a type too': { kind: 'once', type: 'reminder', at },
  'once, under type': { type: 'once', at },
  'once, with a length': { kind: 'once', at, duration: 60 },
  'once, with an end': { kind: 'once', at, end: `${day(6)}T10:00` },
  'once, with a note': { kind: 'once', at, note: 'bring papers' },
  'once, with a title': { kind: 'once', at, title: 'Dentist' },
  'once, all day': { kind: 'once', at: day(6), allDay: true },
  'once, with seconds and zone': { kind: 'once', at: `${day(6)}T09:00:00Z` },
  'once, with a blank': { kind: 'once', at: `${day(6)} 09:00` },
  'once, only a text': `${day(6)} 09:00`,
  'tomorrow': 'tomorrow at 9',
  'in two hours': 'in 2 hours',
  'daily': { kind: 'daily', time: '08:00' },
  'daily, only a word': 'daily',
  'daily, in words': 'every day at 8',
  'daily, twice': { kind: 'daily', time: '08:00 and 20:00' },
  'daily, ten times': { kind: 'daily', time: '08:00', count: 10 },
  'daily, until a day': { kind: 'daily', time: '08:00', until: day(30) },
  'daily, from a day on': { kind: 'daily', time: '08:00', startDate: day(2) },
  'daily, on some days': { kind: 'daily', time: '08:00', days: ['mon', 'tue'] },
  'daily, with an interval of one': { kind: 'daily', time: '08:00', interval: 1 },
  'daily, am': { kind: 'daily', time: '8:00 AM' },
  'daily, with a zone': { kind: 'daily', time: '08:00', timezone: 'Europe/Berlin' },
  'workdays': 'weekdays at 7.30',
  'workdays as a list': { kind: 'weekly', weekdays: ['mon', 'tue', 'wed', 'thu', 'fri'], time: '07:30' },
  'weekly': { kind: 'weekly', weekdays: [1], time: '08:00' },
  'weekly, by name': { kind: 'weekly', weekday: 'monday', time: '08:00' },
  'weekly, by day': { kind: 'weekly', day: 'Monday', time: '08:00' },
  'weekly, by number': { kind: 'weekly', dayOfWeek: 1, time: '08:00' },
  'weekly, as a frequency': { frequency: 'weekly', weekdays: ['mon'], time: '08:00' },
  'weekly, hour and minute': { kind: 'weekly', weekdays: ['mon'], hour: 8, minute: 0 },
  'weekly, in words': 'every Monday at 8',
  'every two weeks': { kind: 'weekly', weekdays: ['mon'], time: '08:00', interval: 2 },
  'monthly': { kind: 'monthly', monthDay: 15, time: '08:00' },
  'monthly, as text': { kind: 'monthly', monthDay: '15th', time: '08:00' },
  'monthly, the last': { kind: 'monthly', monthDay: 'last', time: '08:00' },
  'monthly, with its weekday too': { kind: 'monthly', monthDay: 15, weekdays: ['friday'], time: '08:00' },
  'monthly, with everything filled in': { kind: 'monthly', monthDay: 15, weekdays: [0, 1, 2, 3, 4, 5, 6], time: '08:00', interval: 1 },
  'monthly, with a note': { kind: 'monthly', monthDay: 3, time: '08:00', note: 'rent' },
  'yearly': { kind: 'yearly', at: day(100) },
  'a birthday': { kind: 'yearly', month: 5, day: 3, time: '09:00' },
  'every 90 minutes': { kind: 'interval', intervalMinutes: 90 },
  'every hour, in words': 'every hour',
}

/** What changes a weekly event, on Mondays at 18:00. */
// biome-ignore format: each use is a line
const CHANGES: Record<string, object> = {
  'another time': { recurrence: { time: '19:00' } },
  'another day': { recurrence: { kind: 'weekly', weekdays: ['tuesday'], time: '18:00' } },
  'only once': { recurrence: { kind: 'once', at: `${day(7)}T18:00` } },
  'another title': { title: 'Football training' },
  'another title, the rest empty': { title: 'Football training', prompt: '', recurrence: {} },
  'another title, the rest as it was': { title: 'Football training', prompt: 'Training', kind: 'event', recurrence: { kind: 'weekly', weekdays: [1], time: '18:00' } },
}

// biome-ignore format: each use is a line
const LISTS: Record<string, object> = { 'all': {}, 'from a day on': { from: day(1) }, 'of a week': { from: day(1), to: day(8) }, 'with a word': { query: 'training' } }

const named = <T>(table: Record<string, T>, prefix: string, call: (value: T) => Reply) =>
  Object.entries(table).map(([name, value]) => [`${prefix}: ${name}`, call(value)])
const reminder = { title: 'Test', prompt: 'Test', kind: 'reminder' }

export const uses: Record<string, Reply> = Object.fromEntries([
  ...named(NEW, 'new', (recurrence) => ({ schedule_create: { ...reminder, recurrence } })),
  ...named(CHANGES, 'change', (change) => ({ schedule_update: { id: '$training', ...change } })),
  ...named(LISTS, 'list', (which) => ({ schedule_list: which })),
])

const TRAINING = {
  title: 'Training',
  prompt: 'Training',
  kind: 'event',
  recurrence: { kind: 'weekly', weekdays: [1], time: '18:00' },
}
/** Milliseconds. */
const SOON = 3 * 60 * 60_000
const MINUTE = 60_000

export async function use(program: Person, call: Reply, { name }: { name: string }) {
  const { id } = await program.post('/api/schedules', TRAINING)
  const own = JSON.parse(JSON.stringify(call).replace('$training', id))
  const { asked, steps } = await program.turn(`Please: ${name}`, [own, 'Done.'])
  const all: { id: string; title: string; nextRunAt?: number }[] = await program.get('/api/schedules')
  for (const one of all) await program.post(`/api/schedules/${one.id}/remove`)
  // How a refusal is worded matters to models alone.
  const said = steps.map((step) => (step.startsWith('schedule_list done') ? step : step.split(':', 1)[0]))
  return [...asked, ...said, ...all.map((one) => `${one.title}: next ${next(one.nextRunAt)}`).sort()].join(
    '\n',
  )
}

/** What rings in some minutes or hours depends on now. */
function next(time?: number): string {
  if (!time) return 'never'
  const left = time - Date.now()
  return left < SOON
    ? `in about ${Math.round(left / MINUTE / 10) * 10} minutes`
    : new Date(time).toISOString().slice(0, 16)
}
