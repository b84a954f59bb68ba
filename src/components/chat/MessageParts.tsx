import { type ComponentType, memo } from 'react'
import type { MessagePart } from '../../../common/chats/messages.ts'
import {
  afterParts,
  belowSteps,
  type PartPlace,
  type PartProps,
  partViews,
  type StepProps,
} from '../../slots/parts.ts'
import { ActivityGroup } from '../activity/ActivityGroup.tsx'
import { Entries } from '../widgets/Entries.tsx'
import { Guard } from '../widgets/Guard.tsx'
import { groupParts, type PartGroup } from './part-groups.ts'

interface MessagePartsProps extends PartPlace {
  /** An entry may still be missing. */
  parts: readonly (MessagePart | null | undefined)[]
  /** The message is still being written. */
  live?: boolean
  /** The position of a part to mark. */
  highlightIndex?: number
}

/** Everything that one answer, or one agent's transcript, holds: runs of steps, texts, and what features add. */
export const MessageParts = memo(function MessageParts({
  parts,
  live = false,
  highlightIndex = -1,
  ...place
}: MessagePartsProps) {
  const items = groupParts(parts)
  return (
    <>
      {items.map((item, position) => (
        <div
          // biome-ignore lint/suspicious/noArrayIndexKey: parts only ever join at the end
          key={position}
          className="chat-part"
          data-agent-part={item.indexes[0]}
          data-marked={item.indexes.includes(highlightIndex) || undefined}
        >
          <Guard retryOn={parts}>
            <ItemView item={item} live={live && position === items.length - 1} place={place} />
          </Guard>
        </div>
      ))}
      <StepViews views={afterParts} parts={parts} place={place} />
    </>
  )
})

function ItemView({ item, live, place }: { item: PartGroup; live: boolean; place: PartPlace }) {
  if ('steps' in item) {
    const { chatId, msgId, agentId } = place
    return (
      <>
        <ActivityGroup items={item.steps} live={live} chatId={chatId} msgId={msgId} agentId={agentId} />
        <StepViews views={belowSteps} parts={item.steps} place={place} />
      </>
    )
  }
  const View = partViews[item.part.type] as ComponentType<PartProps> | undefined
  return View && <View part={item.part} index={item.indexes[0]} streaming={live} {...place} />
}

interface StepViewsProps {
  views: readonly ComponentType<StepProps>[]
  parts: MessagePartsProps['parts']
  place: PartPlace
}

function StepViews({ views, parts, place }: StepViewsProps) {
  if (!views.length) return null
  const steps = parts.filter((part) => part?.type === 'tool')
  return steps.map((step) => <Entries key={step.id} of={views} step={step} {...place} />)
}
