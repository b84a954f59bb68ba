/** Making, changing and removing schedules. */
import { uid } from '../../common/ids.ts'
import { computeNextRun } from '../../common/schedules/recurrence.ts'
import type { ScheduleFields, ScheduleRecord } from '../../common/schedules/schedule.ts'
import { breather } from '../system/breather.ts'
import { type ImportedEvent, timingOf } from './ics-import.ts'
import { isUsedUp } from './runs.ts'
import type { Owner, ScheduleManager } from './schedule-manager.ts'
import { type ScheduleInput, validateSchedule } from './validate.ts'

const MAX_ACTIVE_PER_USER = 50

export function create(manager: ScheduleManager, data: ScheduleInput, owner: Owner): ScheduleRecord {
  const record = add(manager, data, owner)
  announce(manager, 'schedule.created', [record])
  return record
}

/** A calendar of years holds thousands of past events: the file is written once for all of them. */
export async function importAll(manager: ScheduleManager, events: ImportedEvent[], owner: Owner) {
  const records: ScheduleRecord[] = []
  const breathe = breather()
  try {
    for (const event of events) {
      records.push(
        add(manager, event, owner, { series: event.series, nextRunAt: computeNextRun(timingOf(event)) }),
      )
      await breathe()
    }
  } finally {
    if (records.length) announce(manager, 'schedule.created', records)
  }
  return records
}

export function update(manager: ScheduleManager, record: ScheduleRecord, patch: ScheduleInput, owner: Owner) {
  const recurrence = { ...record.recurrence, ...(patch.recurrence ?? patch.when) }
  const fields = checkedFields(manager, { ...record, ...patch, recurrence }, owner)
  if (fields.recurrence.kind !== record.recurrence.kind) record.series = undefined
  Object.assign(record, fields)
  plan(record, record.status === 'paused')
  announce(manager, 'schedule.updated', [record])
  return record
}

export function pause(manager: ScheduleManager, record: ScheduleRecord, paused: boolean): ScheduleRecord {
  if (paused) Object.assign(record, { status: 'paused', updatedAt: Date.now() })
  else plan(record)
  manager.save()
  manager.app.events.emit('schedule.updated', { id: record.id, owner: record.owner })
  return record
}

export function remove(manager: ScheduleManager, record: ScheduleRecord): void {
  manager.records.delete(record.id)
  announce(manager, 'schedule.removed', [record])
}

/** `beginning` is for what does not begin now. */
function add(
  manager: ScheduleManager,
  data: ScheduleInput,
  owner: Owner,
  beginning?: Pick<ScheduleRecord, 'nextRunAt' | 'series'>,
) {
  const fields = checkedFields(manager, data, owner)
  assertRoom(manager, owner ?? null)
  const now = Date.now()
  const record: ScheduleRecord = {
    id: uid('sch_'),
    owner: owner ?? null,
    ...fields,
    status: 'active',
    nextRunAt: null,
    lastRunAt: null,
    runCount: 0,
    failCount: 0,
    runs: [],
    createdAt: now,
    updatedAt: now,
    ...beginning,
  }
  plan(record)
  manager.records.set(record.id, record)
  return record
}

function checkedFields({ app }: ScheduleManager, data: ScheduleInput, owner: Owner): ScheduleFields {
  const fields = validateSchedule(data, { tenant: !!app.tenant })
  if (!fields.chatId) return fields
  const chat = app.store.getChat(fields.chatId)
  if (!chat || (owner && chat.owner && chat.owner !== owner)) throw new Error('Chat not found.')
  if (chat.private)
    throw new Error('A schedule cannot post into a private chat. Save the chat to the history first.')
  return fields
}

function assertRoom({ records }: ScheduleManager, owner: string | null): void {
  let active = 0
  for (const record of records.values()) if (record.status === 'active' && record.owner === owner) active++
  if (active >= MAX_ACTIVE_PER_USER) {
    throw new Error(`You already have ${MAX_ACTIVE_PER_USER} active schedules. Pause or delete one first.`)
  }
}

/** Finds the next run from now on, and with it whether anything is left to do. */
function plan(record: ScheduleRecord, staysPaused = false): void {
  record.updatedAt = Date.now()
  record.nextRunAt = computeNextRun(record, record.updatedAt)
  if (!staysPaused) record.status = record.nextRunAt && !isUsedUp(record) ? 'active' : 'done'
}

/** For records of one owner. */
function announce(
  manager: ScheduleManager,
  event: `schedule.${'created' | 'updated' | 'removed'}`,
  records: ScheduleRecord[],
): void {
  const { events } = manager.app
  manager.save()
  for (const { id, owner } of records) events.emit(event, { id, owner })
  events.emit('calendar.changed', { owner: records[0].owner })
}
