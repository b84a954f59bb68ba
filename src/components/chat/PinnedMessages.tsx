import { BookmarkMinus, PinOff } from 'lucide-react'
import { useShallow } from 'zustand/react/shallow'
import { messageText } from '../../../common/chats/message-text.ts'
import type { ChatMessage } from '../../../common/chats/messages.ts'
import { plainLine } from '../../../common/markdown.ts'
import { countNoun } from '../../../common/text.ts'
import type { BarProps } from '../../slots/bars.ts'
import { useShownChat } from '../../store/pane-hooks.ts'
import { useAppStore } from '../../store/store.ts'
import { IconButton } from '../widgets/buttons.tsx'
import { Popover } from '../widgets/Popover.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'

const MAX_TEXT = 160

/** The messages that the person pinned, in reach wherever one reads. */
export function PinnedMessages({ chatId }: BarProps) {
  const pinned = useShownChat(
    chatId,
    useShallow((chat) => chat.messages.filter((message) => message.bookmark?.pinned)),
  )
  if (!chatId || !pinned?.length) return null
  return (
    <Popover
      label="Pinned messages"
      button={
        <button type="button" className="link">
          {countNoun(pinned.length, 'pinned message')}
        </button>
      }
    >
      {(close) => pinned.map((message) => <Pinned key={message.id} {...{ chatId, message, close }} />)}
    </Popover>
  )
}

interface PinnedProps {
  chatId: string
  message: ChatMessage
  close(): void
}

function Pinned({ chatId, message, close }: PinnedProps) {
  const { setUi, setBookmarkPinned, removeBookmark } = useAppStore.getState()
  const text = plainLine(messageText(message)).slice(0, MAX_TEXT)
  const jump = () => {
    close()
    setUi({ jumpMsgId: message.id })
  }
  return (
    <div className="chat-pinned">
      <button
        type="button"
        className="row"
        aria-label="Jump to pinned message"
        aria-description={text}
        onClick={jump}
      >
        <span>
          <small>{message.role === 'user' ? 'You' : 'Assistant'}</small>
          {text}
        </span>
      </button>
      <IconButton
        icon={PinOff}
        label="Unpin message"
        onClick={() => toastFailure(setBookmarkPinned(chatId, message.id, false))}
      />
      <IconButton
        icon={BookmarkMinus}
        label="Remove bookmark"
        onClick={() => toastFailure(removeBookmark(chatId, message.id))}
      />
    </div>
  )
}
