import { memo, useState } from 'react'
import type { Agent } from '../../../../common/agents/agent.ts'
import { moveAmongRows } from '../../widgets/arrow-keys.ts'
import { openAgent } from '../commands.ts'
import { agentLiveActivity } from '../live-activity.ts'
import { lookOf, StatusSign } from '../status.tsx'

const PAGE = 150

/** The workers of a swarm, a line each and a page at a time. */
export function AgentRows({ workers }: { workers: Agent[] }) {
  const [shown, setShown] = useState(PAGE)
  const rest = workers.length - shown
  return (
    <>
      <ul className="agents-rows" onKeyDown={moveAmongRows}>
        {workers.slice(0, shown).map((agent) => (
          <AgentRow key={agent.id} agent={agent} />
        ))}
      </ul>
      {rest > 0 && (
        <button type="button" className="link" onClick={() => setShown(shown + PAGE)}>
          Show {Math.min(PAGE, rest)} more ({rest} not shown)
        </button>
      )}
    </>
  )
}

const AgentRow = memo(function AgentRow({ agent }: { agent: Agent }) {
  const { id, name, status } = agent
  const { label, tone } = lookOf(status)
  const activity = agentLiveActivity(agent)
  return (
    <li>
      <button
        type="button"
        className="row"
        data-tone={tone}
        aria-label={`Open ${name}, ${label}`}
        onClick={() => openAgent(id)}
      >
        <StatusSign status={status} />
        <span className="truncate">{name}</span>
        {activity && (
          <small className="truncate">
            {activity.kind === 'thinking' ? 'thinking…' : activity.text.trim().split('\n').at(-1)}
          </small>
        )}
      </button>
    </li>
  )
})
