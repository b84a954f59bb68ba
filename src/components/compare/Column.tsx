import { Check, Copy } from 'lucide-react'
import { useMemo } from 'react'
import { type CompareColumn, type CompareRun, hidesNames } from '../../../common/compare.ts'
import { formatTokens } from '../../../common/tokens.ts'
import { useAppStore } from '../../store/store.ts'
import { MessageParts } from '../chat/MessageParts.tsx'
import { copyMarkdown } from '../reply/as-document.tsx'
import { ActionButton, IconButton } from '../widgets/buttons.tsx'
import { ErrorLine } from '../widgets/ErrorLine.tsx'
import { totalTokens } from '../widgets/format.ts'
import { Badge, Spinner } from '../widgets/marks.tsx'
import { tellCopied } from '../widgets/tell-copied.ts'
import { toastFailure } from '../widgets/toast-failure.ts'

interface ColumnProps {
  run: CompareRun
  column: CompareColumn
  canVote: boolean
  isBusy: boolean
  /** A tie has null in place of a winner. */
  onVote(winnerIndex: number | null): void
}

/** One model's answer. While names are hidden, the core hands out none. */
export function Column({ run, column, canVote, isBusy, onVote }: ColumnProps) {
  const { index, label, status, text, error, isRetrying } = column
  const { stopCompareColumn } = useAppStore.getState()
  const isWinner = index === run.winnerIndex
  const hasNamesake = run.models.some((other) => other.index !== index && other.label === label)
  const isStreaming = status === 'running' && !error
  const parts = useMemo(() => [{ type: 'text' as const, text }], [text])
  return (
    <article
      className="card compare-column"
      data-tone={isWinner ? 'ok' : undefined}
      aria-label={hidesNames(run) ? label : `Answer from ${label}`}
    >
      <header>
        <h4 className="truncate" title={label}>
          {label}
        </h4>
        {isWinner && <Badge tone="ok">Winner</Badge>}
        {status === 'running' && (
          <ActionButton
            size="sm"
            variant="danger"
            aria-label={`Stop ${label}`}
            onClick={() => toastFailure(stopCompareColumn(run.id, index))}
          >
            Stop
          </ActionButton>
        )}
        <IconButton
          icon={Copy}
          size={16}
          label={`Copy answer from ${label}`}
          title="Copy"
          onClick={() => copy(text)}
        />
      </header>
      {hasNamesake && <Place model={column.model} />}
      <small>{figuresOf(column)}</small>
      {isStreaming && (
        <small className="actions">
          <Spinner /> Streaming…
        </small>
      )}
      {status === 'stopped' ? <small>Stopped.</small> : <ErrorLine text={error} />}
      {text && (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, also by the keyboard
        <div className="compare-answer" tabIndex={0}>
          <MessageParts parts={parts} live={isStreaming} />
        </div>
      )}
      {!text && isStreaming && (
        <small>{isRetrying ? 'The model is busy or failed. Trying again…' : 'Waiting for an answer…'}</small>
      )}
      {canVote && (
        <footer className="actions">
          <ActionButton
            size="sm"
            variant={isWinner ? 'ok' : 'default'}
            icon={isWinner ? Check : undefined}
            aria-label={`Pick ${label} as winner`}
            disabled={isBusy}
            onClick={() => onVote(index)}
          >
            {isWinner ? 'Picked' : 'Pick this one'}
          </ActionButton>
          <ActionButton
            size="sm"
            variant="ghost"
            aria-label="Record a tie"
            disabled={isBusy}
            onClick={() => onVote(null)}
          >
            Tie
          </ActionButton>
        </footer>
      )}
    </article>
  )
}

/** Where it ran: after a shuffled vote nothing else tells one model on two servers apart. */
function Place({ model }: Pick<CompareColumn, 'model'>) {
  const servers = useAppStore((state) => state.settings?.localServers)
  if (model?.provider !== 'local') return null
  return <small>On {servers?.find(({ id }) => id === model.server)?.name ?? 'a local server'}</small>
}

/** "2.4 s · 412 tokens · $0.0012". A column's `elapsedMs` stands still between events, so a live one is timed here. */
function figuresOf({ status, error, startedAt, elapsedMs, usage }: CompareColumn): string {
  const ms = status === 'running' && !error ? Math.max(elapsedMs, Date.now() - startedAt) : elapsedMs
  const duration = ms < 1000 ? `${Math.round(ms)} ms` : `${(ms / 1000).toFixed(1)} s`
  const cost = usage?.cost ? `$${usage.cost.toFixed(4)}` : '$0'
  return `${duration} · ${formatTokens(totalTokens(usage))} tokens · ${cost}`
}

const copy = async (text: string) => tellCopied('Answer', await copyMarkdown(text))
