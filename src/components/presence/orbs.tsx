/** The small orbs beside an answer, an agent and a swarm. */
import { memo } from 'react'
import type { Agent } from '../../../common/agents/agent.ts'
import type { SwarmStatusCounts } from '../../../common/agents/graph.ts'
import type { AssistantMessage } from '../../../common/chats/messages.ts'
import { isUnderWay } from '../../../common/media/jobs.ts'
import type { AnswerProps } from '../../slots/messages.ts'
import { useAppStore } from '../../store/store.ts'
import { PresenceOrb } from './PresenceOrb.tsx'
import { assistantStatus, lastToolPart, type PresenceState } from './presence.ts'

const SIZE = 28

function PresenceOrbButton({ presence }: { presence: PresenceState }) {
  return (
    <button
      type="button"
      className="presence-button"
      aria-label={presence.label}
      title={presence.label}
      onClick={() => useAppStore.getState().setUi({ right: 'agents' })}
    >
      <PresenceOrb presence={presence} size={SIZE} />
    </button>
  )
}

interface WorkProps {
  work: Agent | AssistantMessage
}

/** A text that changes with every step, but not with every word. */
function stageOf({ work: { parts, status, error } }: WorkProps): string {
  const last = parts.at(-1)
  return [
    parts.length,
    status,
    error,
    lastToolPart(parts)?.status,
    last && 'text' in last && !last.text,
  ].join()
}

const WorkOrb = memo(
  function WorkOrb({ work: { parts, status, error } }: WorkProps) {
    // What the person stopped has not failed, though its record says why it ended.
    const facts = { parts, status, error: !!error && status !== 'stopped' }
    return <PresenceOrbButton presence={assistantStatus(facts)} />
  },
  (before, after) => stageOf(before) === stageOf(after),
)

/** A reply about a photo or video is `done` from the start; only the queue knows that it is still being made. */
export function MessagePresenceOrb({ message }: AnswerProps) {
  const isBeingMade = useAppStore(({ mediaJobs }) =>
    mediaJobs.jobs.some((job) => job.messageId === message.id && isUnderWay(job)),
  )
  // A note is `done` as well, whatever it tells of.
  const status = isBeingMade ? 'streaming' : message.failed ? 'error' : message.status
  return <WorkOrb work={{ ...message, status }} />
}

export const AgentPresenceOrb = ({ agent }: { agent: Agent }) => <WorkOrb work={agent} />

export function SwarmPresenceOrb({ workers, counts }: { workers: Agent[]; counts: SwarmStatusCounts }) {
  const presence = assistantStatus({
    runningAgents: counts.running + counts.queued + counts.waiting,
    error: workers.some(({ status }) => status === 'error'),
    done: counts.done > 0 && counts.done === workers.length,
  })
  return <PresenceOrbButton presence={presence} />
}
