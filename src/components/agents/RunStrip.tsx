import type { ReactNode } from 'react'
import { api } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'
import { formatDuration } from '../widgets/format.ts'
import { useNow } from '../widgets/hooks.ts'
import { Spinner } from '../widgets/marks.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'

const TICK = 5000
/** Of the runs that have ended, so many are listed. */
const ENDED = 3

/** What a strip shows of a study. */
export interface Run {
  id: string
  name: string
  status: string
  /** How far it is, in a sentence. */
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
  /** What a run offers in place of its stop link: a vote, a download. `now` is the strip's clock. */
  offer?(run: R, now: number): ReactNode
}

/**
 * The runs of one kind of study above the agents, a line each. A study enters its own into `runStrips`:
 *
 *     <RunStrip kind="Bid pack" list={listedRuns(bids)} stopTool="bid_stop" />
 */
export function RunStrip<R extends Run>({ kind, list, stopTool, offer }: RunStripProps<R>) {
  useNow(list.some(isRunning), TICK)
  const now = Date.now()
  const noun = kind.toLowerCase()
  return list.map((run) => (
    <div key={run.id} className="notice agents-run">
      {isRunning(run) && <Spinner />}
      <div>
        <strong>
          {kind} “{run.name}”
        </strong>
        : {run.line} · {formatDuration((run.endedAt ?? now) - run.startedAt)}
        {offer?.(run, now) ||
          (stopTool && isRunning(run) && (
            <>
              {' · '}
              <button
                type="button"
                className="link"
                aria-label={`Stop ${noun} ${run.name}`}
                onClick={() => toastFailure(stop(stopTool, run.id, noun))}
              >
                Stop {noun}
              </button>
            </>
          ))}
      </div>
    </div>
  ))
}

async function stop(tool: string, id: string, noun: string): Promise<void> {
  const body = { name: tool, args: { id } }
  const { text } = await api<{ text?: string }>('/api/tools/run', { method: 'POST', body, long: true })
  useAppStore.getState().toast(text || `Stopping the ${noun}`)
}
