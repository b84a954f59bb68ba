import { type Agent, isActive } from '../../../common/agents/agent.ts'
import { isActive as isStepActive } from '../activity/activity.ts'

const TAILS = { text: 400, reasoning: 300 }
const KINDS = { text: 'text', reasoning: 'thinking' } as const

export interface LiveActivity {
  kind: 'tool' | 'thinking' | 'text'
  text: string
  /** The tool awaits approval. */
  waiting?: boolean
}

/** What an active agent does right now: its wait for a busy model, its running step, or the end of what it writes. */
export function agentLiveActivity(agent: Agent): LiveActivity | undefined {
  if (!isActive(agent)) return
  const { parts, activity, retry } = agent
  if (retry && retry.at > Date.now()) return { kind: 'text', text: `${retry.headline}. Trying again…` }
  for (const part of parts.toReversed()) {
    if (part.type === 'tool' && isStepActive(part))
      return { kind: 'tool', text: part.label || part.name, waiting: part.status === 'awaiting_approval' }
    if (part.type !== 'text' && part.type !== 'reasoning') continue
    if (part.text) return { kind: KINDS[part.type], text: part.text.slice(-TAILS[part.type]) }
    if (activity?.tail) return { kind: KINDS[activity.kind], text: activity.tail }
  }
}
