/** What a Direct to media reply has beside its parts. */
import { RefreshCw } from 'lucide-react'
import { useState } from 'react'
import { isUnderWay } from '../../../common/media/jobs.ts'
import { CPU_WRITER, type DirectRequest, isDirectMedia, mediaPartOf } from '../../../common/media/messages.ts'
import { post } from '../../api/client.ts'
import type { AnswerProps } from '../../slots/messages.ts'
import { useAppStore } from '../../store/store.ts'
import { RecoveryCardView } from '../activity/RecoveryCard.tsx'
import { ActionButton } from '../widgets/buttons.tsx'
import { Spinner } from '../widgets/marks.tsx'
import { useWork } from '../widgets/work.ts'

const drawAgain = (chatId: string, messageId: string) =>
  post('/api/media/direct/retry', { chatId, messageId })

export function DirectNotes({ message, chatId }: AnswerProps) {
  if (!isDirectMedia(message)) return null
  const { id, mediaDirect, recovery } = message
  return (
    <>
      {mediaDirect && <PromptNote request={mediaDirect} isShownAbove={!!mediaPartOf(message)?.prompt} />}
      {recovery && (
        <RecoveryCardView
          message={message}
          chatId={chatId}
          recovery={recovery}
          onRetry={() => drawAgain(chatId, id)}
        />
      )}
    </>
  )
}

function PromptNote({ request, isShownAbove }: { request: DirectRequest; isShownAbove: boolean }) {
  const { by, prompt, original } = request
  const [isOpen, setOpen] = useState(false)
  const ownWords = original && original !== prompt && `Your words: ${original}`
  return (
    <div className="grid gap-1 note">
      <p>
        Prompt written by {by || CPU_WRITER}.{' '}
        {isShownAbove ? (
          ownWords
        ) : (
          <button type="button" className="link" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
            {isOpen ? 'Hide prompt' : 'Show rewritten prompt'}
          </button>
        )}
      </p>
      {isOpen && !isShownAbove && (
        <>
          <p dir="auto">{prompt}</p>
          {ownWords && <p>{ownWords}</p>}
        </>
      )}
    </div>
  )
}

export const TryAgain = (props: AnswerProps) =>
  isDirectMedia(props.message) ? <TryAgainButton {...props} /> : null

function TryAgainButton({ message, chatId }: AnswerProps) {
  const { busy, run } = useWork()
  // A reply that was cut off while its prompt was written has only the words before it; a refusal has no writer.
  const wasCutOff = useAppStore(
    ({ mediaJobs }) =>
      message.model.provider === 'local' &&
      !mediaJobs.jobs.some((job) => job.messageId === message.id && isUnderWay(job)),
  )
  if (!message.mediaDirect && !mediaPartOf(message) && !wasCutOff) return null
  const tryAgain = () => run('again', () => drawAgain(chatId, message.id))
  return (
    <ActionButton size="sm" variant="ghost" disabled={!!busy} onClick={tryAgain}>
      {busy ? <Spinner /> : <RefreshCw />}
      {busy ? 'Trying again…' : 'Try again'}
    </ActionButton>
  )
}
