import { useMemo, useState } from 'react'
import { comingRun, type ScheduleRecord } from '../../../common/schedules/schedule.ts'
import { repeats } from '../../../common/schedules/series-words.ts'
import { defaultTimezone } from '../../../common/schedules/zones.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton, type ButtonVariant } from '../widgets/buttons.tsx'
import { Badge } from '../widgets/marks.tsx'
import { useWork } from '../widgets/work.ts'
import { Cards } from './Cards.tsx'
import { KIND_LOOKS } from './kinds.ts'
import { formatScheduleTime, useOverlaps } from './times.ts'

const EMPTY =
  'No schedules yet. Click New and describe it in plain words, or use “Schedule this” in the message box.'
const NOTHING_COMING = 'Nothing is coming up. Click New to schedule something.'

export function Upcoming({ onEdit }: { onEdit(id: string): void }) {
  const schedules = useAppStore((state) => state.schedules)
  const [finished, upcoming] = useMemo(
    () => [true, false].map((isDone) => schedules.filter(({ status }) => (status === 'done') === isDone)),
    [schedules],
  )
  const [showsFinished, showFinished] = useState(false)
  const isOverlapping = useOverlaps(useAppStore((state) => state.calendarEvents))
  const card = (schedule: ScheduleRecord) => (
    <ScheduleCard
      key={schedule.id}
      schedule={schedule}
      isOverlapping={isOverlapping(comingRun(schedule) ?? 0)}
      onEdit={onEdit}
    />
  )
  return (
    <>
      <Cards of={upcoming} empty={finished.length ? NOTHING_COMING : EMPTY}>
        {card}
      </Cards>
      {finished.length > 0 && (
        <ActionButton size="sm" variant="ghost" onClick={() => showFinished(!showsFinished)}>
          {showsFinished ? 'Hide finished' : `Finished (${finished.length})`}
        </ActionButton>
      )}
      {showsFinished && (
        <Cards of={finished} empty="">
          {card}
        </Cards>
      )}
    </>
  )
}

interface CardProps {
  schedule: ScheduleRecord
  isOverlapping: boolean
  onEdit(id: string): void
}

function ScheduleCard({ schedule, isOverlapping, onEdit }: CardProps) {
  const { id, title, kind, status, runCount, runs, event } = schedule
  const { pauseSchedule, runSchedule, deleteSchedule, toast } = useAppStore.getState()
  const change = useWork()
  const isPaused = status === 'paused'
  const lastRun = runs.at(-1)
  // A whole day is the same date wherever one is.
  const timezone = kind === 'event' && !event?.isAllDay ? defaultTimezone() : schedule.timezone
  const next = formatScheduleTime(comingRun(schedule), timezone)

  const pause = () =>
    change.run('pause', () => pauseSchedule(id, !isPaused), isPaused ? 'Schedule resumed' : 'Schedule paused')
  const runNow = () =>
    change.run('run', () => {
      // The start is told first: what is told next is how the run went.
      toast('Schedule running now', 'ok')
      return runSchedule(id)
    })
  const button = (word: string, variant: ButtonVariant, onClick: () => void) => (
    <ActionButton size="sm" variant={variant} aria-label={`${word} ${title}`} onClick={onClick}>
      {word}
    </ActionButton>
  )

  return (
    <li className="card stack">
      <header className="actions gap-y-1">
        <h3>{title}</h3>
        <Badge tone={KIND_LOOKS[kind].tone}>{KIND_LOOKS[kind].label}</Badge>
        {isPaused && <Badge tone="warn">Paused</Badge>}
        {isOverlapping && <Badge tone="warn">Overlaps another run</Badge>}
      </header>
      <p className="note">
        {status === 'done'
          ? 'Finished'
          : `Next run: ${event?.isAllDay ? next.split(', ')[0] : `${next} (${timezone})`}`}{' '}
        · {repeats(schedule)} · {runCount} runs
      </p>
      {lastRun?.status === 'error' && <p className="note text-bad">Last run failed: {lastRun.error}</p>}
      <div className="actions">
        {status !== 'done' && button(isPaused ? 'Resume' : 'Pause', 'default', pause)}
        {button('Run now', 'default', runNow)}
        {button('Edit', 'ghost', () => onEdit(id))}
        {button('Delete', 'danger', () => change.run('delete', () => deleteSchedule(id)))}
      </div>
    </li>
  )
}
