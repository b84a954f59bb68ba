import type { App } from '../../common/app.ts'
import { errorText } from '../../common/errors.ts'
import { MODEL_REF } from '../../common/models/shapes.ts'
import { KINDS, type ScheduleRecord } from '../../common/schedules/schedule.ts'
import { isTimezone } from '../../common/schedules/zones.ts'
import { is } from '../../common/shape.ts'
import { listFile } from '../store/data-file.ts'
import { maybe } from '../store/form.ts'
import { ID, TEXT } from '../store/forms.ts'
import { RetriedFile } from '../store/retried-file.ts'

const NAME = 'schedules.json'

const RECORD = {
  id: ID,
  title: TEXT,
  kind: is.required(is.oneOf(...KINDS)),
  prompt: TEXT,
  chatId: null,
  recurrence: is.required(
    is.record({ kind: is.text, time: is.text, weekdays: is.list(is.number), at: is.number }),
  ),
  timezone: is.required(is.kind('a time zone', (zone) => typeof zone === 'string' && isTimezone(zone))),
  status: 'paused',
  nextRunAt: maybe(0),
  lastRunAt: maybe(0),
  runCount: 0,
  failCount: 0,
  maxRuns: maybe(0),
  series: is.record({
    start: is.required(is.number),
    every: is.required(is.number),
    days: is.record({
      months: is.list(is.number),
      monthDays: is.list(is.number),
      weekdays: is.list(is.record({ day: is.required(is.number), nth: is.number })),
      positions: is.list(is.number),
    }),
    without: is.list(is.text),
  }),
  localModel: MODEL_REF,
  event: is.record({ uid: is.required(is.text), duration: is.number, alarm: is.number }),
  startsAt: maybe(0),
  unseen: maybe(0),
  runs: [
    { at: 0, status: 'error', note: maybe(''), error: maybe(''), messageId: maybe(''), agentId: maybe('') },
  ],
}

/** Never fails: trouble with the disk keeps neither the program from starting nor a schedule from running. */
export class SchedulesFile {
  #app: App
  /** Missing when the schedules could not be read, and after the quit: nothing is written then. */
  #file?: RetriedFile<ScheduleRecord[]>

  constructor(app: App) {
    this.#app = app
    this.#file = new RetriedFile(app, listFile(app.store, NAME, RECORD), 'Your schedules')
  }

  load(): ScheduleRecord[] {
    try {
      return this.#file!.read()
    } catch (error) {
      this.close()
      const text = `${NAME} could not be read (${errorText(error)}). It is left as it is, and new schedules last only until you quit.`
      this.#app.events.tellPerson({ kind: 'bad', text })
      return []
    }
  }

  save(records: ScheduleRecord[]): void {
    this.#file?.write(records)
  }

  close(): void {
    this.#file?.close()
    this.#file = undefined
  }
}
