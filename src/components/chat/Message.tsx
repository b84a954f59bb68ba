import { type CSSProperties, memo, useState } from 'react'
import { messageText } from '../../../common/message-text.ts'
import type { ChatMessage } from '../../../common/messages.ts'
import { messageElementId } from '../../constants.ts'
import { messageAriaLabel } from '../frame/shortcuts/message-list.ts'
import { useDrawn } from '../reply/drawn.ts'
import { AssistantMessage } from './AssistantMessage.tsx'
import { UserMessage } from './UserMessage.tsx'

interface MessageProps {
  message: ChatMessage
  chatId: string
  index: number
  count: number
  /** One of the newest, which the person sees first. */
  isNear: boolean
  isTabStop: boolean
  onFocus(index: number): void
}

/** One message in the list: at first its plain text, and the real thing when it comes near. */
export const Message = memo(function Message(props: MessageProps) {
  const { message, chatId, index, count, isNear, isTabStop, onFocus } = props
  const [isDrawn, place] = useDrawn(isNear)
  const [height] = useState(() => guessHeight(message))
  return (
    <article
      ref={place}
      id={messageElementId(message.id)}
      className="message"
      style={{ '--height': `${height}px` } as CSSProperties}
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
      {!isDrawn ? (
        <div className={message.role === 'user' ? 'question' : 'answer'}>
          <p className={message.role === 'user' ? 'bubble' : 'plain'} dir="auto">
            {messageText(message)}
          </p>
        </div>
      ) : message.role === 'user' ? (
        <UserMessage message={message} chatId={chatId} />
      ) : (
        <AssistantMessage message={message} chatId={chatId} isLast={index === count - 1} />
      )}
    </article>
  )
})

const LINE_LENGTH = 85
const LINE_HEIGHT = 24
/** Name, buttons and the space around them. */
const FRAME_HEIGHT = 90

/** Until a message is drawn, the scroll bar believes this. */
function guessHeight(message: ChatMessage): number {
  const text = messageText(message)
  const breaks = text.split('\n').length - 1
  return FRAME_HEIGHT + (Math.ceil(text.length / LINE_LENGTH) + breaks) * LINE_HEIGHT
}
