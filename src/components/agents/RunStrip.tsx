import type { ReactNode } from 'react'
import { type AgentStatus, isActive } from '../../../common/agents/agent.ts'
import type { RunStatus } from '../../../common/studies.ts'
import { post } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'
import { isListed } from '../../store/studies.ts'
import { formatDuration } from '../widgets/format.ts'
import { useNow } from '../widgets/hooks.ts'
import { toastFailure } from '../widgets/toast-failure.ts'
import { continueStudy } from './ContinueNote.tsx'
import { lookOf, StatusSign } from './status.tsx'

const TICK = 5000
/** How many of the runs that have ended are listed. */
const ENDED = 3

const SIGNS: Record<RunStatus, AgentStatus> = {
  running: 'running',
  done: 'done',
  stopped: 'stopped',
  failed: 'error',
}

/** What a strip shows of a study. */
interface Run {
  id: string
  name: string
  status: RunStatus
  /** How far the run is, in a sentence. */
  line: string
  startedAt: number
  endedAt?: number | null
}

const isRunning = ({ status }: Run) => status === 'running'

/** Every run that goes on and the three newest others, the newest first. */
export function listedRuns<R extends Run>(runs: R[]): R[] {
  let ended = 0
  return runs.toSorted((a, b) => b.startedAt - a.startedAt).filter((run) => isRunning(run) || ended++ < ENDED)
}

interface RunStripProps<R> {
  /** "Bid pack" */
  kind: string
  list: R[]
  /** The tool that stops a run by its `id`. */
  stopTool?: string
  /** As in `/api/bids/:id/continue`, by which a run that has failed goes on. */
  family?: string
  /** Further `RunLink`s at the end of the run's line. */
  offer?(run: R): ReactNode
  /** The run's `VoteBox`, in place of the stop link. `now` is the strip's clock. */
  ask?(run: R, now: number): ReactNode
}

/**
 * The runs of one kind of study above the agents, a line each. A study enters its own into `runStrips`:
 *
 *     <RunStrip kind="Bid pack" list={listedRuns(bids)} stopTool="bid_stop" family="bids" />
 */
export function RunStrip<R extends Run>({ kind, list: all, stopTool, family, offer, ask }: RunStripProps<R>) {
  const clearedAt = useAppStore((state) => state.clearedAt)
  const list = all.filter((run) => isListed(run, { clearedAt }))
  useNow(list.some(isRunning), TICK)
  const now = Date.now()
  const noun = kind.toLowerCase()
  return list.map((run) => {
    const question = ask?.(run, now)
    return (
      <RunNotice key={run.id} status={SIGNS[run.status]} question={question}>
        <strong>
          {kind} “<bdi>{run.name}</bdi>”
        </strong>
        : {run.line} ·{' '}
        <span className="text-nowrap">{formatDuration((run.endedAt ?? now) - run.startedAt)}</span>
        {offer?.(run)}
        {family && run.status === 'failed' && (
          <RunLink label={`Continue ${noun} ${run.name}`} act={() => continueStudy(family, run.id)}>
            Continue
          </RunLink>
        )}
        {stopTool && isRunning(run) && !question && (
          <RunLink label={`Stop ${noun} ${run.name}`} act={() => stop(stopTool, run.id, noun)}>
            Stop {noun}
          </RunLink>
        )}
      </RunNotice>
    )
  })
}

interface RunNoticeProps {
  status: AgentStatus
  /** A `VoteBox`: the run waits for the person. */
  question?: ReactNode
  children: ReactNode
}

/** One run: the sign that an agent would have, and a sentence. */
export function RunNotice({ status, question, children }: RunNoticeProps) {
  const shown = question ? 'waiting' : status
  const { tone } = lookOf(shown)
  return (
    <div className="card agents-run" data-tone={isActive({ status: shown }) ? tone : undefined}>
      <span data-tone={tone}>
        <StatusSign status={shown} />
      </span>
      <p>{children}</p>
      {question}
    </div>
  )
}

interface RunLinkProps {
  /** The link's accessible name. */
  label: string
  /** A failure is told in a toast. */
  act(): Promise<unknown>
  children: ReactNode
}

export function RunLink({ label, act, children }: RunLinkProps) {
  return (
    <>
      {' · '}
      <button type="button" className="link" aria-label={label} onClick={() => toastFailure(act())}>
        {children}
      </button>
    </>
  )
}

async function stop(tool: string, id: string, noun: string): Promise<void> {
  const body = { name: tool, args: { id } }
  const { text } = await post<{ text?: string }>('/api/tools/run', body)
  useAppStore.getState().toast(text || `Stopping the ${noun}`)
}
