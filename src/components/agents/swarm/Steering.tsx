import { Pause, Play, RotateCw, SlidersHorizontal } from 'lucide-react'
import { memo, useEffect, useMemo, useState } from 'react'
import {
  MAX_EXTRA_TASK,
  MAX_INSTRUCTIONS,
  MAX_STEERING_NOTE,
  type SwarmActivity,
  type SwarmSummary,
} from '../../../../common/agents/swarm.ts'
import { DAY } from '../../../../common/time.ts'
import { api } from '../../../api/client.ts'
import { dateLocale } from '../../../i18n/language.ts'
import { refresher } from '../../../store/joined.ts'
import { useAppStore } from '../../../store/store.ts'
import { ActionButton } from '../../widgets/buttons.tsx'
import { Field, textInput } from '../../widgets/fields.tsx'
import { Badge } from '../../widgets/marks.tsx'
import { useWork } from '../../widgets/work.ts'
import { SendLine } from '../SendLine.tsx'

const LOGGED = 5
const LOGGED_NOTE = 120

interface SteeringProps {
  swarmId: string
  isLive: boolean
  /** How many workers did not finish. */
  failed: number
  /** Somebody takes what more workers or a retry bring. */
  takesMore: boolean
}

/** Asks the core for a change to the swarm, and reads its summary again. */
type Steer = (action: string, body?: object, method?: 'PATCH') => Promise<void>

/** Pause, retry, notes, more workers and the merge instructions of one swarm. */
export const Steering = memo(function Steering({ swarmId, isLive, failed, takesMore }: SteeringProps) {
  const [summary, setSummary] = useState<SwarmSummary>()
  const reload = useMemo(
    () => refresher(async () => setSummary(await api(`/api/swarms/${swarmId}/summary`))),
    [swarmId],
  )
  const steeredAt = useAppStore((state) => state.swarmSteered[swarmId]?.at)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of these makes the summary stale
  useEffect(() => void reload(), [reload, steeredAt, isLive, failed])

  // The section opens by itself once, and only the person closes it.
  const [isOpen, setOpen] = useState<boolean>()
  if (isOpen === undefined && (summary?.live || summary?.paused)) setOpen(true)

  const steer: Steer = async (action, body = {}, method) => {
    await api(`/api/swarms/${swarmId}/${action}`, { method: method ?? 'POST', body })
    await reload()
  }
  const { paused = false, pausedAt } = summary ?? {}
  const stragglers = takesMore ? (summary?.stragglers ?? failed) : 0
  const isFinished = !!summary && !isLive && !paused && !stragglers
  const toggle = () => setOpen(!isOpen)
  if (!takesMore && !isLive && !paused) return null
  return (
    <section className="stack agents-steering">
      <header className="actions">
        <button type="button" className="agents-step" aria-expanded={!!isOpen} onClick={toggle}>
          <SlidersHorizontal /> Steer this swarm
        </button>
        {paused && <Badge tone="warn">Paused</Badge>}
        {paused && pausedAt && Date.now() - pausedAt > DAY && (
          <span className="text-note text-warn">Paused for over 24 hours</span>
        )}
        <button type="button" className="link" onClick={toggle}>
          {isOpen ? 'Hide steering' : 'Show steering'}
        </button>
      </header>
      {isFinished && (
        <p className="note">
          This swarm is finished, so steering is closed. Use Reconcile to combine the reports again.
        </p>
      )}
      {isOpen && !isFinished && (
        <>
          <Controls {...{ steer, isLive, paused, stragglers }} nextModel={summary?.nextModelLabel} />
          <SendLine
            keptAs={`note ${swarmId}`}
            label="Note to running agents"
            placeholder="e.g. ignore pricing, focus on 2026 sources"
            maxLength={MAX_STEERING_NOTE}
            disabled={!isLive}
            button={{ children: 'Send to running agents', variant: 'primary' }}
            send={(note) => steer('steer', { note: note.trim() })}
          />
          {!isLive && !paused && (
            <p className="note">No agents are running right now, so a note would go nowhere.</p>
          )}
          {takesMore && (
            <SendLine
              keptAs={`worker ${swarmId}`}
              label="Add a worker"
              placeholder="One new assignment for one more worker"
              maxLength={MAX_EXTRA_TASK}
              button={{ children: 'Add a worker' }}
              send={(task) => steer('add-worker', { task: task.trim() })}
            />
          )}
        </>
      )}
      {isOpen && takesMore && (
        <Instructions saved={summary?.instructions} disabled={!summary} steer={steer} />
      )}
      {isOpen && !!summary?.activity.length && <Log activity={summary.activity} />}
    </section>
  )
})

interface ControlsProps {
  steer: Steer
  isLive: boolean
  paused: boolean
  stragglers: number
  nextModel?: string
}

function Controls({ steer, isLive, paused, stragglers, nextModel = 'next free model' }: ControlsProps) {
  const { busy, run } = useWork()
  const press = (action: string) => () => run(action, () => steer(action))
  return (
    <div className="actions">
      <ActionButton
        size="sm"
        variant={paused ? 'primary' : 'default'}
        icon={paused ? Play : Pause}
        aria-label={paused ? 'Resume swarm' : 'Pause swarm'}
        disabled={!!busy || !(paused || isLive)}
        onClick={press(paused ? 'resume' : 'pause')}
      >
        {paused ? 'Resume' : 'Pause'}
      </ActionButton>
      {stragglers > 0 && (
        <ActionButton
          size="sm"
          className="max-w-full"
          icon={RotateCw}
          aria-label={`Retry ${stragglers} stragglers`}
          disabled={!!busy}
          onClick={press('retry-stragglers')}
        >
          <span className="truncate">
            Retry stragglers ({stragglers}) on {nextModel}
          </span>
        </ActionButton>
      )}
    </div>
  )
}

function Instructions({ saved = '', disabled, steer }: { saved?: string; disabled: boolean; steer: Steer }) {
  /** What is typed and not saved yet; a summary that arrives leaves it alone. */
  const [draft, setDraft] = useState<string>()
  const { busy, run } = useWork()
  async function save(instructions: string): Promise<void> {
    const isSaved =
      instructions === saved || (await run('save', () => steer('instructions', { instructions }, 'PATCH')))
    if (isSaved) setDraft((typed) => (typed === instructions ? undefined : typed))
  }
  return (
    <Field label="Merge instructions" hint={busy && 'Saving…'}>
      <textarea
        {...textInput(draft ?? saved, setDraft)}
        rows={3}
        placeholder="How the final combined answer should look"
        maxLength={MAX_INSTRUCTIONS}
        disabled={disabled}
        onBlur={({ target }) => save(target.value)}
      />
    </Field>
  )
}

function Log({ activity }: { activity: SwarmActivity[] }) {
  return (
    <ul className="note">
      {activity
        .slice(-LOGGED)
        .reverse()
        .map(({ at, by, action, note }) => (
          <li key={`${at} ${action}`} className="truncate">
            {new Date(at).toLocaleTimeString(dateLocale())} · {by || 'user'} · {action}
            {note && `: ${note.slice(0, LOGGED_NOTE)}`}
          </li>
        ))}
    </ul>
  )
}
