import { Lock } from 'lucide-react'
import type { BarProps } from '../../slots/bars.ts'
import { useShownChat } from '../../store/pane-hooks.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Badge } from '../widgets/marks.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'

export function PrivateChatBadge() {
  return (
    <Badge tone="accent">
      <Lock className="size-[1.1em]" /> Private - not saved
    </Badge>
  )
}

/** Says that this chat is kept nowhere, and offers the two ways out of it. */
export function PrivateBar({ chatId }: BarProps) {
  const isPrivate = useShownChat(chatId, (chat) => chat.private)
  if (!isPrivate) return null
  const { savePrivateChat, closePrivateChat } = useAppStore.getState()
  return (
    <div className="chat-bar" role="status" aria-label="Private mode">
      <PrivateChatBadge />
      <span>Private mode: this will disappear when you close it</span>
      <span className="actions">
        <ActionButton size="sm" variant="primary" onClick={() => toastFailure(savePrivateChat())}>
          Save to history
        </ActionButton>
        <ActionButton size="sm" variant="ghost" onClick={() => toastFailure(closePrivateChat())}>
          Close without saving
        </ActionButton>
      </span>
    </div>
  )
}
