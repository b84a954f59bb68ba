import type { ChatMessage, MessagePart } from '../../common/chats/messages.ts'
import type { OpenUndo } from '../../common/tools.ts'
import { atStart, onEvents, type Slice } from './state.ts'

interface UndosSlice {
  /** What models have changed and can still be taken back. */
  undos: OpenUndo[]
}

atStart({ take: ({ undos }) => ({ undos }) })

onEvents({
  undo: ({ isOpen, ...undo }, set) =>
    set(({ undos }) => {
      const others = undos.filter(({ id }) => id !== undo.id)
      return { undos: isOpen ? [...others, undo] : others }
    }),
})

export const undos: Slice<UndosSlice> = () => ({ undos: [] })

/** An answer, or what an agent has brought. */
interface Work {
  parts: readonly (MessagePart | null | undefined)[]
  agentId?: unknown
}

/** What an answer and its agents have changed, in that order, and whether it can still be taken back. */
export function changesOf({ parts, agentId }: Work, undos: OpenUndo[]) {
  const steps = parts.flatMap((part) => (part?.type === 'tool' && part.meta ? [part.meta] : []))
  const agents = [agentId, ...steps.flatMap(({ agentIds }) => (Array.isArray(agentIds) ? agentIds : []))]
  const byAgents = undos.filter((undo) => undo.agentId && agents.includes(undo.agentId))
  const made = [...steps.flatMap(({ undo }) => undo ?? []), ...byAgents]
  return made.map(({ id, changed }) => ({ id, changed, isOpen: undos.some((undo) => undo.id === id) }))
}

/** What answers have changed that were written anew since: it stands below the new one, until the person goes on. */
export function changesLeft(messages: ChatMessage[], undos: OpenUndo[]) {
  const asked = messages.findLast(({ role }) => role === 'user')?.createdAt ?? 0
  const answers = messages.filter((message) => message.role === 'assistant')
  const shown = new Set(answers.flatMap((answer) => changesOf(answer, undos)).map(({ id }) => id))
  return undos.filter(({ id, at }) => at > asked && !shown.has(id)).map((undo) => ({ ...undo, isOpen: true }))
}
