/** Which schedules are due, and the course of one run. */
import type { App } from '../../common/app.ts'
import { computeNextRun, intervalMsOf } from '../../common/schedules/recurrence.ts'
import type { ScheduleRecord, ScheduleRun } from '../../common/schedules/schedule.ts'
import { errorText } from '../../common/text.ts'
import { DAY } from '../../common/time.ts'
import { hideSecrets } from '../system/hide-secrets.ts'
import { execute } from './execute.ts'
import type { ScheduleManager } from './schedule-manager.ts'

const RUNS_KEPT = 100
const ERROR_LENGTH = 400
const REMINDER_LENGTH = 400
const FAILURES_TO_PAUSE = 3
/** Later than this, a run did not just wait for the timer. */
const STILL_ON_TIME = 60_000

const NOTES = {
  skipped: 'Missed while Brennic AI was closed; skipped to the next occurrence.',
  missed: 'Missed while Brennic AI was closed; ran once on launch.',
  caughtUp: 'Ran once on launch after being missed while closed.',
  paused: `Paused after ${FAILURES_TO_PAUSE} failed runs.`,
}

export const isUsedUp = ({ maxRuns, runCount }: ScheduleRecord) => !!maxRuns && runCount >= maxRuns

/** Starts everything that is due: once, however many of its times have passed. */
export function sweep(manager: ScheduleManager): void {
  const now = Date.now()
  for (const record of [...manager.records.values()]) {
    if (record.updatedAt > now + DAY) replan(manager, record, now)
    const { status, nextRunAt } = record
    if (status !== 'active' || !nextRunAt || nextRunAt > now || manager.firing.has(record.id)) continue
    const late = now - nextRunAt
    const isPeriodMissed = record.recurrence.kind !== 'once' && late > intervalMsOf(record)
    if (isPeriodMissed && record.catchUp === 'skip') {
      skip(manager, record, now)
      continue
    }
    if (isPeriodMissed) log(record, { at: now, status: 'missed', note: NOTES.missed })
    fire(manager, record, late > STILL_ON_TIME).catch((error) => console.error('schedule fire', error))
  }
}

/** The PC's clock was far ahead until now. What was planned by it would wait until that time comes. */
function replan(manager: ScheduleManager, record: ScheduleRecord, now: number): void {
  record.updatedAt = now
  if (record.recurrence.kind === 'once') return
  record.createdAt = Math.min(record.createdAt, now)
  record.lastRunAt = record.nextRunAt = null
  record.nextRunAt = computeNextRun(record, now)
  manager.save()
}

function skip(manager: ScheduleManager, record: ScheduleRecord, now: number): void {
  log(record, { at: now, status: 'missed', note: NOTES.skipped })
  record.nextRunAt = computeNextRun(record, now)
  if (!record.nextRunAt) record.status = 'done'
  manager.save()
}

/** The run is claimed and saved before anything is done, so that no restart can repeat it. */
export async function fire(manager: ScheduleManager, record: ScheduleRecord, isLate = false) {
  const { app, firing } = manager
  if (firing.has(record.id)) return
  firing.add(record.id)
  const run = claim(record, isLate)
  manager.save()
  let { chatId } = record
  try {
    chatId = await execute(manager, record)
    succeed(record, run)
  } catch (error) {
    fail(record, run, hideSecrets(app, errorText(error)))
  }
  record.updatedAt = Date.now()
  run.durationMs = record.updatedAt - run.at
  manager.save()
  firing.delete(record.id)
  announce(app, record, run, chatId)
  return run
}

function claim(record: ScheduleRecord, isLate: boolean): ScheduleRun {
  const run: ScheduleRun = { at: Date.now(), status: 'running', ...(isLate && { note: NOTES.caughtUp }) }
  record.lastRunAt = run.at
  record.runCount++
  if (record.status !== 'paused') record.nextRunAt = computeNextRun(record, run.at)
  if (isUsedUp(record)) record.status = 'done'
  log(record, run)
  return run
}

function log(record: ScheduleRecord, run: ScheduleRun): void {
  record.runs = [...record.runs, run].slice(-RUNS_KEPT)
  record.updatedAt = run.at
}

function succeed(record: ScheduleRecord, run: ScheduleRun): void {
  run.status = 'done'
  record.failCount = 0
  if (!record.nextRunAt) record.status = 'done'
}

function fail(record: ScheduleRecord, run: ScheduleRun, error: string): void {
  run.status = 'error'
  run.error = error.slice(0, ERROR_LENGTH)
  record.failCount++
  if (record.failCount < FAILURES_TO_PAUSE || record.status === 'done') return
  record.status = 'paused'
  run.note = NOTES.paused
}

/** A click on the notice opens `chatId`. */
function announce(
  { events, bridge }: App,
  record: ScheduleRecord,
  run: ScheduleRun,
  chatId: string | null,
): void {
  const { id, owner, title, prompt } = record
  const { error } = run
  events.emit('schedule.run', { id, owner, run })
  events.emit('calendar.changed', { owner })
  if (!error && !record.notify) return
  // What stands in no chat is read here or nowhere.
  const reminder = !chatId && prompt !== title && prompt.slice(0, REMINDER_LENGTH)
  const text = error ? `${title} failed: ${error}` : `${title}: ${reminder || 'ran'}`
  events.emit('toast', { kind: error ? 'bad' : 'good', text, ...(owner && { owner }) })
  const body = error ? `Failed: ${error}` : reminder || 'Scheduled task ran.'
  bridge.notify?.({ title, body, ...(chatId && { data: { chatId } }) })
}
