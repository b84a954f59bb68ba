import { comingRun, type ScheduleRecord } from '../../../common/schedules/schedule.ts'
import { useAppStore } from '../../store/store.ts'
import { useWork } from '../settings/work.ts'
import { ActionButton, type ButtonVariant } from '../widgets/buttons.tsx'
import { Badge } from '../widgets/marks.tsx'
import { Cards } from './Cards.tsx'
import { KIND_LOOKS } from './kinds.ts'
import { formatScheduleTime, useOverlaps } from './times.ts'

export function Upcoming({ onEdit }: { onEdit(id: string): void }) {
  const schedules = useAppStore((state) => state.schedules)
  const isOverlapping = useOverlaps()
  return (
    <Cards
      of={schedules}
      empty="No schedules yet. Click New and describe it in plain words, or use “Schedule this” in the message box."
    >
      {(schedule) => (
        <ScheduleCard
          key={schedule.id}
          schedule={schedule}
          isOverlapping={isOverlapping(comingRun(schedule) ?? 0)}
          onEdit={onEdit}
        />
      )}
    </Cards>
  )
}

interface CardProps {
  schedule: ScheduleRecord
  isOverlapping: boolean
  onEdit(id: string): void
}

function ScheduleCard({ schedule, isOverlapping, onEdit }: CardProps) {
  const { id, title, kind, status, timezone, recurrence, runCount, runs } = schedule
  const { pauseSchedule, runSchedule, deleteSchedule, toast } = useAppStore.getState()
  const change = useWork()
  // A run may wait long for its chat; the other buttons work meanwhile.
  const start = useWork()
  const isPaused = status === 'paused'
  const lastRun = runs.at(-1)

  const pause = () =>
    change.run('pause', () => pauseSchedule(id, !isPaused), isPaused ? 'Schedule resumed' : 'Schedule paused')
  const runNow = () =>
    start.run('run', () => {
      // Said first: what is told next is how the run went.
      toast('Schedule running now', 'ok')
      return runSchedule(id)
    })
  const button = (word: string, variant: ButtonVariant, onClick: () => void) => (
    <ActionButton size="sm" variant={variant} aria-label={`${word} ${title}`} onClick={onClick}>
      {word}
    </ActionButton>
  )

  return (
    <li className="card">
      <header>
        <h3>{title}</h3>
        <Badge tone={KIND_LOOKS[kind].tone}>{KIND_LOOKS[kind].label}</Badge>
        {isPaused && <Badge tone="warn">Paused</Badge>}
        {isOverlapping && <Badge tone="warn">Overlaps another run</Badge>}
      </header>
      <p className="schedules-note">
        Next run: {formatScheduleTime(comingRun(schedule), timezone)} ({timezone}) · {recurrence.kind} ·{' '}
        {runCount} runs
      </p>
      {lastRun?.status === 'error' && (
        <p className="schedules-note text-bad">Last run failed: {lastRun.error}</p>
      )}
      <div className="actions">
        {button(isPaused ? 'Resume' : 'Pause', 'default', pause)}
        {button('Run now', 'default', runNow)}
        {button('Edit', 'ghost', () => onEdit(id))}
        {button('Delete', 'danger', () => change.run('delete', () => deleteSchedule(id), 'Schedule deleted'))}
      </div>
    </li>
  )
}
