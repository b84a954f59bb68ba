import { redactText } from '../../../common/recovery.ts'
import { RecoveryCardView } from '../activity/RecoveryCard.tsx'
import { telling } from '../widgets/telling.ts'
import { regenerate } from './regenerate.ts'
import type { AnswerProps } from './registry/messages.ts'
import { useIsBusy } from './shown.ts'

/** Why an answer ended early, and the way on. */
export function AnswerEnd({ message, chatId, isLast }: AnswerProps) {
  const { id, status, error, recovery } = message
  const isBusy = useIsBusy(chatId)
  if (status === 'stopped') return <p className="text-muted">Stopped.</p>
  if (status !== 'error' && status !== 'interrupted') return null

  const isInterrupted = status === 'interrupted'
  const canRetry = isInterrupted || (isLast && !isBusy)
  return (
    <>
      <RecoveryCardView
        message={message}
        chatId={chatId}
        errorText={isInterrupted ? error || 'Paused for an update' : error}
        recovery={recovery}
        onRetry={canRetry ? () => telling(regenerate(chatId, id)) : null}
      />
      {error && (
        <details className="raw">
          <summary>Raw details</summary>
          <pre>{redactText(error)}</pre>
        </details>
      )}
    </>
  )
}
