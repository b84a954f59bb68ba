import type { DiagnosticsRun } from '../../../common/diagnostics.ts'
import { formatLocalDateTime } from '../widgets/date-time.ts'
import { ErrorLine } from '../widgets/ErrorLine.tsx'
import { Spinner } from '../widgets/marks.tsx'
import { checkStatusStyles, countsSentence, newlyFailingChecks } from './results.ts'
import type { Phase } from './use-self-test.ts'

const WORK = { loading: 'Loading the last run…', running: 'Running the self-test…' }
const NO_RUN = 'No run yet. Run the self-test to see what works, what does not, and how to fix it.'

/** How the self-test stands. Its first line stays the same element, so that a screen reader hears each change. */
export function Summary({ phase, history }: { phase: Phase; history: DiagnosticsRun[] }) {
  const [run] = history
  return (
    <div className="stack diagnostics-summary">
      <p role="status" className={run || phase !== 'idle' ? 'font-medium' : 'text-muted'}>
        {phase !== 'idle' && <Spinner />}
        {phase !== 'idle' ? WORK[phase] : run ? countsSentence(run.counts) : NO_RUN}
      </p>
      {phase === 'running' && (
        <>
          <div className="diagnostics-bar diagnostics-moving" />
          <small>Each check has its own time limit, so one slow service cannot hang the page.</small>
        </>
      )}
      {phase === 'idle' && run && <LastRun history={history} />}
    </div>
  )
}

function LastRun({ history }: { history: DiagnosticsRun[] }) {
  const [{ at, counts, includeModelPing }] = history
  const failing = newlyFailingChecks(history).map(({ label }) => label)
  return (
    <>
      <div className="diagnostics-bar" role="img" aria-label={countsSentence(counts)}>
        {Object.values(checkStatusStyles)
          .filter(({ count }) => counts[count])
          .map(({ count, tone }) => (
            <i
              key={count}
              data-tone={tone}
              style={{ width: `${(100 * counts[count]) / Math.max(1, counts.total)}%` }}
            />
          ))}
      </div>
      <small>
        Last run: {formatLocalDateTime(at)}
        {includeModelPing && ' · included a tiny test message'}
      </small>
      <ErrorLine
        text={failing.length ? `Newly failing since the previous run: ${failing.join(', ')}.` : ''}
      />
    </>
  )
}
