import { useEffect } from 'react'
import { hasEnded } from '../../../common/studies.ts'
import { buildFixPrompt, summaryText, type VerificationRun } from '../../../common/verification.ts'
import { post } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { ErrorLine } from '../widgets/ErrorLine.tsx'
import { Meter, Spinner } from '../widgets/marks.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'
import { useWork } from '../widgets/work.ts'
import { ClaimList } from './ClaimList.tsx'
import './verification.css'

const POLL_MS = 2000
/** How full the bar is while there is nothing to count. */
const BEGUN = 0.1

const STAGES = {
  queued: 'Queued…',
  extracting: 'Extracting claims…',
  done: 'Done',
  failed: 'Failed',
  stopped: 'Stopped',
}

const stageText = ({ status, current, summary }: VerificationRun) =>
  status === 'checking' ? `Checking claim ${(current ?? 0) + 1} of ${summary.total}…` : STAGES[status]

/** The card under an answer with its claims, and what the web says of each. */
export function VerificationCard({ verificationId, chatId }: { verificationId: string; chatId: string }) {
  const run = useVerification(verificationId)
  if (!run) {
    return (
      <p className="actions note" role="status">
        <Spinner /> Loading verification…
      </p>
    )
  }
  const { status, summary, claims, error } = run
  const isLive = !hasEnded(run)
  return (
    <section className="card stack verification" aria-label="Answer verification">
      <header className="actions justify-between">
        <div>
          <h3>Verification</h3>{' '}
          <span className="note" role="status">
            {stageText(run)}
          </span>
          <p className="note">{summaryText(summary)}</p>
        </div>
        {isLive && <StopButton id={run.id} />}
        {status === 'done' && summary.contradicted > 0 && <FixButton run={run} chatId={chatId} />}
      </header>
      {isLive && (
        <Meter
          label="Verification progress"
          value={summary.total ? summary.checked / summary.total : BEGUN}
          count={{ now: summary.checked, of: summary.total || 1 }}
        />
      )}
      {status === 'failed' && <ErrorLine text={`Verification failed: ${error || 'unknown error'}`} />}
      {status === 'stopped' && <p className="note">Verification stopped.</p>}
      {!!claims?.length && <ClaimList claims={claims} isLive={isLive} />}
      {!claims?.length && status === 'done' && <p className="note">No checkable claims in this answer.</p>}
    </section>
  )
}

/** A run that events keep current; it is asked for as well, since a window may miss them. */
function useVerification(id: string): VerificationRun | undefined {
  useEffect(() => {
    const { refreshVerification } = useAppStore.getState()
    void refreshVerification(id)
    const timer = setInterval(() => {
      const run = useAppStore.getState().verifications[id]
      if (run && hasEnded(run)) clearInterval(timer)
      else void refreshVerification(id)
    }, POLL_MS)
    return () => clearInterval(timer)
  }, [id])
  return useAppStore((state) => state.verifications[id])
}

function StopButton({ id }: { id: string }) {
  async function stop(): Promise<void> {
    await post(`/api/verifications/${id}/stop`)
    useAppStore.getState().toast('Stopping verification', 'info')
  }
  return (
    <ActionButton
      size="sm"
      variant="danger"
      aria-label="Stop verification"
      onClick={() => toastFailure(stop())}
    >
      Stop
    </ActionButton>
  )
}

function FixButton({ run, chatId }: { run: VerificationRun; chatId: string }) {
  const work = useWork()
  const send = () => post(`/api/chats/${chatId}/send`, { text: buildFixPrompt(run) })
  const fix = () => work.run('fix', send, 'Asking for a rewrite of only the contradicted sentences')
  return (
    <ActionButton size="sm" variant="primary" disabled={!!work.busy} onClick={fix}>
      Fix contradicted claims
    </ActionButton>
  )
}
