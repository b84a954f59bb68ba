import type { App } from '../../common/app.ts'
import type { ScheduleRecord } from '../../common/schedules/schedule.ts'
import { isTimezone } from '../../common/schedules/zones.ts'
import { is } from '../../common/shape.ts'
import { errorText } from '../../common/text.ts'
import { type DataFile, listFile } from '../store/data-file.ts'

const NAME = 'schedules.json'

const RECORD = is.record({
  id: is.required(is.id),
  title: is.required(is.text),
  prompt: is.required(is.text),
  recurrence: is.required(is.record({ time: is.text })),
  timezone: is.kind('a time zone', (zone) => typeof zone === 'string' && isTimezone(zone)),
  nextRunAt: is.orNull(is.number),
  series: is.record({ start: is.required(is.number), every: is.required(is.number) }),
  runs: is.required(is.list(is.record({}))),
})

/** It never fails: trouble with the disk keeps neither the program from starting nor a schedule from running. */
export class SchedulesFile {
  #app: App
  /** None once nothing may be written any more. */
  #file?: DataFile<ScheduleRecord[]>

  constructor(app: App) {
    this.#app = app
    this.#file = listFile(app.store, NAME, RECORD)
  }

  load(): ScheduleRecord[] {
    try {
      return this.#file!.read()
    } catch (error) {
      this.close()
      const text = `${NAME} could not be read (${errorText(error)}). It is left as it is, and new schedules last only until you quit.`
      this.#app.events.emitWhenHeard('toast', { kind: 'bad', text })
      return []
    }
  }

  save(records: ScheduleRecord[]): void {
    try {
      this.#file?.write(records)
    } catch (error) {
      console.error('schedule save failed', error)
    }
  }

  close(): void {
    this.#file = undefined
  }
}
