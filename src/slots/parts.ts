/**
 * What draws each kind of message part. To add one, give the part its line in `MessageParts`
 * (common/chats/messages.ts), write a component that takes `PartProps<YourPart>` and enter it:
 *
 *     partViews.shelf = later(() => import('../components/shelf/ShelfPart.tsx'), 'ShelfPart')
 *
 * Steps and thoughts have no entry: a run of them is drawn as one `ActivityGroup`.
 */
import type { ComponentType } from 'react'
import type { AssistantMessage, MessagePart, MessageParts, ToolPart } from '../../common/chats/messages.ts'
import type { Highlights } from '../components/reply/marks.ts'
import { slot } from './slot.ts'

/** The message around a part. Agents' transcripts and compared answers have no chat and no message. */
export interface PartPlace {
  chatId?: string
  msgId?: string
  /** The agent in whose transcript the part stands. */
  agentId?: string
  /** The part stands in the newest message, where the person looks first. */
  isLast?: boolean
  citations?: AssistantMessage['sources']
  onOpenSource?(n: number): void
  onHoverSource?(n: number, on: boolean): void
  highlights?: Highlights
}

export interface PartProps<Part = MessagePart> extends PartPlace {
  part: Part
  /** The part's position in the message. */
  index: number
  /** The part is still being written. */
  streaming: boolean
}

type Views = { [Type in keyof MessageParts]?: ComponentType<PartProps<MessageParts[Type]>> }

export const partViews: Views = {}

export interface StepProps extends PartPlace {
  step: ToolPart
}

/** What the result of a step adds right below its run of steps. Each view looks at the step and may draw nothing. */
export const belowSteps = slot<ComponentType<StepProps>>()

/** What the result of a step adds at the end of the message. */
export const afterParts = slot<ComponentType<StepProps>>()
