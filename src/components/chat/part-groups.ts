import type { MessagePart, ReasoningPart, ToolPart } from '../../../common/chats/messages.ts'

type Step = ToolPart | ReasoningPart
/** A part of its own, or a run of steps and thoughts; `indexes` are their positions in the message. */
export type PartGroup = { indexes: number[] } & ({ steps: Step[] } | { part: MessagePart })

const isStep = (part: MessagePart): part is Step => part.type === 'tool' || part.type === 'reasoning'

/** Steps and thoughts that follow each other form one group; every other part ends it, even an empty text. */
export function groupParts(parts: readonly (MessagePart | null | undefined)[]): PartGroup[] {
  const items: PartGroup[] = []
  for (const [index, part] of parts.entries()) {
    if (!part) continue
    const last = items.at(-1)
    if (!isStep(part)) items.push({ indexes: [index], part })
    else if (last && 'steps' in last) {
      last.steps.push(part)
      last.indexes.push(index)
    } else items.push({ indexes: [index], steps: [part] })
  }
  return items
}
