/** What stands at every answer and under the message box. The card is loaded with the first check. */

import { ShieldCheck } from 'lucide-react'
import { isCard } from '../../../common/chats/cards.ts'
import { messageText } from '../../../common/chats/message-text.ts'
import { isMediaMessage } from '../../../common/media/messages.ts'
import { later } from '../../slots/later.ts'
import type { AnswerProps } from '../../slots/messages.ts'
import { useAppStore } from '../../store/store.ts'
import { useComposer } from '../composer/state.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'
import './entries.css'

const VerificationCard = later(() => import('./VerificationCard.tsx'), 'VerificationCard')

export const VerificationNote = ({ message: { verificationId: id }, chatId }: AnswerProps) =>
  id && <VerificationCard key={id} verificationId={id} chatId={chatId} />

export function CheckButton({ message, chatId }: AnswerProps) {
  const { id, verificationId } = message
  const status = useAppStore((state) => state.verifications[verificationId ?? '']?.status)
  const error = useAppStore((state) => state.verifications[verificationId ?? '']?.error)
  const isWritten = message.status !== 'streaming' && !!messageText(message)
  if (!isWritten || isMediaMessage(message) || isCard(message)) return null
  const hasFailed = status === 'failed'
  const canCheck = !verificationId || hasFailed || status === 'stopped'
  const invitation = hasFailed ? 'The check failed. Check again' : 'Check this answer'
  return (
    <ActionButton
      size="sm"
      variant="ghost"
      className={`verification-check ${hasFailed ? 'is-failed' : ''}`}
      // The card with the reason stands below the answer, which may be long.
      title={hasFailed ? (error ?? undefined) : undefined}
      icon={ShieldCheck}
      disabled={!canCheck}
      onClick={() => toastFailure(useAppStore.getState().verifyAnswer(chatId, id))}
    >
      {canCheck ? invitation : status === 'done' ? 'Checked' : 'Checking…'}
    </ActionButton>
  )
}

export function VerifyChoice() {
  const { chatId, options } = useComposer()
  const choose = (isOn: boolean) =>
    useAppStore
      .getState()
      .choose(chatId, 'verify', isOn)
      .catch(() => {})
  return (
    <label
      className="composer-tool"
      title="Verify: after the answer finishes, check each factual claim against live sources. Saved as your default."
    >
      <input
        type="checkbox"
        aria-label="Verify answers"
        checked={!!options.verify}
        onChange={(event) => choose(event.target.checked)}
      />
      Verify
    </label>
  )
}
