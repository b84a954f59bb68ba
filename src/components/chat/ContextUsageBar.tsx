import { useCallback, useEffect, useState } from 'react'
import type { Checkpoint } from '../../../common/chats/chats.ts'
import { errorText } from '../../../common/errors.ts'
import { countNoun } from '../../../common/text.ts'
import { api, post } from '../../api/client.ts'
import { type BarProps, bars } from '../../slots/bars.ts'
import { useIsBusy } from '../../store/pane-hooks.ts'
import { formatLocalDateTime } from '../widgets/date-time.ts'
import { Entries } from '../widgets/Entries.tsx'
import { type BadgeTone, Meter } from '../widgets/marks.tsx'
import { notCompacted } from '../widgets/not-compacted.ts'
import { ScrollingText } from '../widgets/ScrollingText.tsx'

/** Milliseconds from one look at the context to the next. */
const REFRESH = 8000
/** A model writes the summary, which may take a while. */
const AT_WORK = 'Compacting…'
const UNSUMMED = 'The oldest messages could not be summed up. It is tried again soon.'

interface ContextUse {
  /** About how many tokens are in use. */
  used: number
  limit: number
  /** The part of the window that is used. */
  pct: number
  failedSummary?: string
}

interface Compacted {
  compacted: boolean
  reason?: string
  checkpoints?: Checkpoint[]
}

/** How full the model's context is, with the checkpoints that keep it from overflowing. */
export function ContextUsageBar({ chatId, paneIndex }: BarProps) {
  return chatId && <ContextUsage key={chatId} chatId={chatId} paneIndex={paneIndex} />
}

function ContextUsage({ chatId, paneIndex }: BarProps & { chatId: string }) {
  const isBusy = useIsBusy(chatId)
  const [context, setContext] = useState<ContextUse>()
  const [checkpoints, setCheckpoints] = useState<Checkpoint[]>([])
  const [isOpen, setOpen] = useState(false)
  const [status, setStatus] = useState('')
  const url = `/api/chats/${chatId}`

  const refresh = useCallback(() => {
    const keep = () => {}
    api<ContextUse>(`${url}/context`).then(setContext, keep)
    api<{ checkpoints?: Checkpoint[] }>(`${url}/checkpoints`).then(
      ({ checkpoints = [] }) => setCheckpoints(checkpoints),
      keep,
    )
  }, [url])

  // biome-ignore lint/correctness/useExhaustiveDependencies: an answer changes the numbers when it begins and ends
  useEffect(() => {
    refresh()
    const timer = setInterval(refresh, REFRESH)
    return () => clearInterval(timer)
  }, [refresh, isBusy])

  const act = async (path: string, tell: (reply: Compacted) => string) => {
    try {
      setStatus(tell(await post<Compacted>(url + path)))
      refresh()
    } catch (error) {
      setStatus(errorText(error))
    }
  }
  const compact = () => {
    setStatus(AT_WORK)
    return act('/compact', compactionText)
  }
  const undo = () => act('/compact/undo', () => 'Compaction undone; full history restored')

  const percent = context ? Math.min(100, Math.round(context.pct * 100)) : 0
  return (
    <section className="chat-context-usage note" aria-label="Context usage">
      <div className="chat-context-line">
        <div>
          <span>Context</span>
          <Meter value={percent / 100} tone={toneOf(percent)} label={`Context ${percent}% used`} />
          {/* The numbers come a moment later, and must not push the messages down. */}
          <span className="min-w-22">
            {context ? `${thousands(context.used)} / ${thousands(context.limit)} (${percent}%)` : '…'}
          </span>
        </div>
        <div>
          <span>{checkpoints.length ? countNoun(checkpoints.length, 'checkpoint') : 'no checkpoints'}</span>
          <button type="button" className="link" disabled={isBusy || status === AT_WORK} onClick={compact}>
            Compact now
          </button>
          <button
            type="button"
            className="link"
            aria-label="Show checkpoints"
            aria-expanded={isOpen}
            onClick={() => setOpen(!isOpen)}
          >
            Checkpoints
          </button>
          {checkpoints.length > 0 && (
            <button type="button" className="link" aria-label="Undo compaction" onClick={undo}>
              Undo
            </button>
          )}
        </div>
        <div>
          <Entries of={bars.besideContext} chatId={chatId} paneIndex={paneIndex} />
        </div>
        {(status || context?.failedSummary) && (
          <span role="status" title={status ? undefined : context?.failedSummary}>
            {status || UNSUMMED}
          </span>
        )}
      </div>
      {isOpen && <CheckpointList checkpoints={checkpoints} onClose={() => setOpen(false)} />}
    </section>
  )
}

function CheckpointList({ checkpoints, onClose }: { checkpoints: Checkpoint[]; onClose(): void }) {
  if (!checkpoints.length) return <p>No checkpoints yet. Full history is preserved and searchable.</p>
  return (
    <ol>
      {checkpoints.map(({ id, at, throughMsgId, throughIndex, summaryText }) => (
        <li key={id}>
          {formatLocalDateTime(at)} · through {throughMsgId || `#${throughIndex}`}
          <ScrollingText>{summaryText}</ScrollingText>
          <button type="button" className="link" onClick={onClose}>
            Expand full history
          </button>
        </li>
      ))}
    </ol>
  )
}

const thousands = (tokens: number) => `${Math.round(tokens / 1000)}k`

const toneOf = (percent: number): BadgeTone => (percent >= 85 ? 'bad' : percent >= 70 ? 'warn' : 'accent')

const compactionText = ({ compacted, reason, checkpoints }: Compacted) =>
  compacted ? `Compacted: checkpoint ${checkpoints?.length ?? ''} saved` : notCompacted(reason)
