import { memo, useState } from 'react'
import { messageText } from '../../../common/chats/message-text.ts'
import type { ChatMessage } from '../../../common/chats/messages.ts'
import { messageElementId } from '../../constants.ts'
import { useDrawn, useLaidOut } from '../reply/drawn.ts'
import { estimatedHeight } from '../reply/size.ts'
import { Guard } from '../widgets/Guard.tsx'
import { AssistantMessage } from './AssistantMessage.tsx'
import { messageAriaLabel } from './message-keys.ts'
import { UserMessage } from './UserMessage.tsx'
import './messages.css'

/** The height of name, buttons and the space around them, in pixels. */
const FRAME_HEIGHT = 90

interface MessageProps {
  message: ChatMessage
  chatId: string
  index: number
  count: number
  /** The message is one of the newest, which the person sees first. */
  isNear: boolean
  /** Only cards stand behind the message. */
  isLast: boolean
  isTabStop: boolean
  onFocus(index: number): void
}

/** One message in the list: at first its plain text, and the real thing when it comes near. */
export const Message = memo(function Message(props: MessageProps) {
  const { message, chatId, index, count, isNear, isLast, isTabStop, onFocus } = props
  const [isDrawn, place] = useDrawn(isNear)
  useLaidOut(place, isDrawn)
  const [height] = useState(() => FRAME_HEIGHT + estimatedHeight(messageText(message)))
  return (
    <article
      ref={place}
      id={messageElementId(message.id)}
      className="chat-message"
      style={{ containIntrinsicHeight: `auto ${height}px` }}
      aria-label={messageAriaLabel(message, index, count)}
      aria-posinset={index + 1}
      aria-setsize={count}
      tabIndex={isTabStop ? 0 : -1}
      data-message-index={index}
      data-message-id={message.id}
      data-msg-id={message.id}
      data-selection-scope="chat"
      onFocus={() => onFocus(index)}
    >
      {isDrawn ? (
        <Guard retryOn={message}>
          {message.role === 'user' ? (
            <UserMessage message={message} chatId={chatId} isLast={isLast} />
          ) : (
            <AssistantMessage message={message} chatId={chatId} isLast={isLast} />
          )}
        </Guard>
      ) : (
        <PlainMessage message={message} />
      )}
    </article>
  )
})

function PlainMessage({ message }: { message: ChatMessage }) {
  const isQuestion = message.role === 'user'
  return (
    <div className={isQuestion ? 'chat-question' : 'chat-answer'}>
      <p className={isQuestion ? 'chat-bubble' : 'chat-plain'} dir="auto">
        {messageText(message)}
      </p>
    </div>
  )
}
