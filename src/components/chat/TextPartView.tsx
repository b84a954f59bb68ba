import type { TextPart } from '../../../common/chats/messages.ts'
import type { PartProps } from '../../slots/parts.ts'
import { MessageMarkdown } from '../reply/MessageMarkdown.tsx'

export function TextPartView({
  part,
  index,
  isLast,
  onOpenSource,
  onHoverSource,
  ...place
}: PartProps<TextPart>) {
  if (!part.text) return null
  const { streaming, citations, chatId, msgId, highlights } = place
  return (
    <MessageMarkdown
      text={part.text}
      structuredState={part.structuredState}
      partIndex={index}
      last={isLast}
      onOpen={onOpenSource}
      onHover={onHoverSource}
      {...{ streaming, citations, chatId, msgId, highlights }}
    />
  )
}
