import { memo } from 'react'
import type { AssistantMessage, Highlight } from '../../../common/messages.ts'

export interface MessageMarkdownProps {
  text: string
  /** The text is still arriving. */
  streaming?: boolean
  /** It stands in the newest message, where the person looks first: its end is drawn at once. */
  last?: boolean
  /** The message's sources as they stand; those with a number become chips. */
  citations?: AssistantMessage['sources']
  /** Opens source `n`; handlers may be new ones at every drawing. */
  onOpen?(n: number): void
  /** A second handler of the same click. */
  onCite?(n: number): void
  /** A chip was entered or focused (`on`), or left. */
  onHover?(n: number, on: boolean): void
  /** Where the text is stored. Without all three its tables and lists work, but nothing is saved. */
  chatId?: string
  msgId?: string
  partIndex?: number
  /** The text part's own. */
  structuredState?: Record<string, unknown>
  /** Those of the message's bookmark. */
  highlights?: readonly Pick<Highlight, 'text'>[]
}

/** The Markdown text of a reply, as the person reads it. Only `text` is always needed. */
export const MessageMarkdown = memo(function MessageMarkdown({ text }: MessageMarkdownProps) {
  return <div className="md">{text}</div>
})
