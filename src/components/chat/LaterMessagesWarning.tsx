import { useShownChat } from '../../store/pane-hooks.ts'

/** Warns where answering anew takes away more than one answer: what was asked later goes with it. */
export function LaterMessagesWarning({ chatId, msgId }: { chatId: string; msgId: string }) {
  const hasLater = useShownChat(chatId, ({ messages }) => {
    const at = messages.findIndex(({ id }) => id === msgId)
    return messages.some(({ role }, i) => i > at && role === 'user')
  })
  return (
    hasLater && <p className="text-muted text-note">Answering anew removes everything after this message.</p>
  )
}
