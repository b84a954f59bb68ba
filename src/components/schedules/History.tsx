import type { ScheduleRecord, ScheduleRun } from '../../../common/schedules/schedule.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { useIsMobile } from '../widgets/hooks.ts'
import { Badge, type BadgeTone } from '../widgets/marks.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'
import { Cards } from './Cards.tsx'
import { formatScheduleTime } from './times.ts'

const TONES: Record<ScheduleRun['status'], BadgeTone> = {
  done: 'ok',
  error: 'bad',
  running: 'warn',
  missed: 'warn',
}

export function History() {
  const schedules = useAppStore((state) => state.schedules)
  const entries = schedules
    .flatMap((schedule) =>
      schedule.runs.map((run, index) => ({ key: `${schedule.id}:${index}`, schedule, run })),
    )
    // A miss and the run that makes up for it may bear the same time.
    .reverse()
    .sort((a, b) => b.run.at - a.run.at)
  return (
    <Cards of={entries} empty="No runs yet. Missed-while-closed and failed runs are recorded here.">
      {({ key, ...entry }) => <RunCard key={key} {...entry} />}
    </Cards>
  )
}

function RunCard({ schedule, run }: { schedule: ScheduleRecord; run: ScheduleRun }) {
  const { title } = schedule
  const { at, status, durationMs, note, error } = run
  const chatId = run.chatId ?? schedule.chatId
  const coversChat = useIsMobile()

  async function open() {
    const { openChat, setUi } = useAppStore.getState()
    if ((await toastFailure(openChat(chatId))) && coversChat) setUi({ right: null })
  }

  return (
    <li className="card stack">
      <header className="actions gap-y-1">
        <h3>{title}</h3>
        <Badge tone={TONES[status]}>{status}</Badge>
        <ActionButton
          size="sm"
          variant="ghost"
          aria-label={`Open run of ${title} in chat`}
          disabled={!chatId}
          onClick={open}
        >
          Open in chat
        </ActionButton>
      </header>
      <p className="note">
        {formatScheduleTime(at)}
        {durationMs !== undefined && ` · ${(durationMs / 1000).toFixed(1)}s`}
      </p>
      {note && <p className="note">{note}</p>}
      {error && <p className="note text-bad">{error}</p>}
    </li>
  )
}
