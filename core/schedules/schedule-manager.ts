import type { App } from '../../common/app.ts'
import { clamp } from '../../common/numbers.ts'
import { maySee } from '../../common/owners.ts'
import type { CalendarOccurrence, ScheduleRecord, ScheduleRun } from '../../common/schedules/schedule.ts'
import { occurrences, type Span } from './calendar.ts'
import { create, importAll, pause, remove, update } from './changes.ts'
import { awaitReports } from './execute.ts'
import type { ImportedEvent } from './ics-import.ts'
import { fire, sweep } from './runs.ts'
import { SchedulesFile } from './schedules-file.ts'
import type { ScheduleInput } from './validate.ts'

declare module '../../common/app.ts' {
  interface App {
    schedules: ScheduleManager
  }
}

/** A web user, who reaches only their own schedules; nobody reaches them all. */
export type Owner = string | null | undefined

const RUNS_SHOWN = 20
const SHORTEST_WAIT = 1000
/** A timer does not notice that the PC slept, or that its clock was set. */
const LONGEST_WAIT = 60_000

/** Keeps the schedules and runs them on time, with one timer for the earliest. */
export class ScheduleManager {
  app: App
  records: Map<string, ScheduleRecord>
  /** Schedules whose run is in progress. */
  firing = new Set<string>()
  /** Scheduled agents whose reports are still to be posted. */
  awaited = new Set<string>()
  #file: SchedulesFile
  #timer?: NodeJS.Timeout

  constructor(app: App) {
    this.app = app
    this.#file = new SchedulesFile(app)
    this.records = new Map(this.#file.load().map((record) => [record.id, record]))
  }

  /** The next to run first. */
  list({ owner }: { owner?: Owner } = {}): ScheduleRecord[] {
    const next = ({ nextRunAt }: ScheduleRecord) => nextRunAt ?? Number.MAX_VALUE
    return this.#visibleTo(owner)
      .map(publicCopy)
      .sort((a, b) => next(a) - next(b))
  }

  /** The stored record, whoever owns it. */
  get(id: string): ScheduleRecord | null {
    return this.records.get(id) ?? null
  }

  create(data: ScheduleInput, owner?: Owner): ScheduleRecord {
    return publicCopy(create(this, data, owner))
  }

  /** Creates one after the other; those before a refused one stay. */
  async importAll(events: ImportedEvent[], owner?: Owner): Promise<ScheduleRecord[]> {
    return (await importAll(this, events, owner)).map(publicCopy)
  }

  /** Changes only what the patch names, also inside the recurrence. */
  update(id: string, patch: ScheduleInput, owner?: Owner): ScheduleRecord {
    return publicCopy(update(this, this.#find(id, owner), patch, owner))
  }

  pause(id: string, paused: boolean, owner?: Owner): ScheduleRecord {
    return publicCopy(pause(this, this.#find(id, owner), paused))
  }

  remove(id: string, owner?: Owner): boolean {
    const record = this.get(id)
    if (!record || !maySee(record, owner)) return false
    remove(this, record)
    return true
  }

  /** Refuses at once or not at all; settles when the run has ended. Nothing happens while one is in progress. */
  runNow(id: string, owner?: Owner): Promise<ScheduleRun | undefined> {
    const record = this.#find(id, owner)
    if (this.app.restarting) throw new Error('Brennic AI is restarting. Run the schedule again afterwards.')
    return fire(this, record)
  }

  calendarEvents({ owner, ...span }: Span & { owner?: Owner } = {}): Promise<CalendarOccurrence[]> {
    return occurrences(this.#visibleTo(owner), span)
  }

  /** Catches up with what was missed, and keeps time from then on. A second call does no harm. */
  start(): void {
    awaitReports(this)
    this.tickNow()
  }

  /** Runs what is due. */
  tickNow(): void {
    try {
      if (!this.app.restarting) sweep(this)
    } catch (error) {
      console.error('schedule tick', error)
    }
    this.#rearm()
  }

  /** At a quit. A run that ends later writes nothing: the next start may have read the file by then. */
  stop(): void {
    clearTimeout(this.#timer)
    this.#file.close()
  }

  /** After every change of a record. */
  save(): void {
    this.#file.save([...this.records.values()])
    this.#rearm()
  }

  #rearm(): void {
    clearTimeout(this.#timer)
    const earliest = this.records
      .values()
      .reduce(
        (at, { status, nextRunAt }) => (status === 'active' && nextRunAt ? Math.min(at, nextRunAt) : at),
        Infinity,
      )
    if (this.app.restarting || earliest === Infinity) return
    const wait = clamp(earliest - Date.now(), SHORTEST_WAIT, LONGEST_WAIT)
    this.#timer = setTimeout(() => this.tickNow(), wait).unref()
  }

  #visibleTo(owner: Owner): ScheduleRecord[] {
    return [...this.records.values()].filter((record) => maySee(record, owner))
  }

  #find(id: string, owner: Owner): ScheduleRecord {
    const record = this.get(id)
    if (!record || !maySee(record, owner)) throw new Error('Not found')
    return record
  }
}

const publicCopy = (record: ScheduleRecord): ScheduleRecord => ({
  ...record,
  runs: record.runs.slice(-RUNS_SHOWN),
})
