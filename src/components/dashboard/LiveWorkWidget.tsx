import { memo, useEffect, useRef, useState } from 'react'
import { type Agent, isActive } from '../../../common/agents/agent.ts'
import { type MediaEntry, SHOWN } from '../../../common/dashboard.ts'
import { hasEnded } from '../../../common/studies.ts'
import { useAppStore } from '../../store/store.ts'
import { Meter } from '../widgets/marks.tsx'
import type { WidgetProps } from './widgets.ts'

/** Milliseconds for which the rows hold still. In a swarm they would change faster than one can read or click. */
const REST = 1500

export function LiveWorkWidget({ limited }: WidgetProps) {
  const agents = useActiveAgents()
  const media = useAppStore((state) => state.dashboard?.live.media) ?? []
  const tournaments = Object.values(useAppStore((state) => state.tournaments))
    .sort((a, b) => Number(hasEnded(a)) - Number(hasEnded(b)))
    .slice(0, SHOWN)
  if (!agents.length && !media.length && !tournaments.length)
    return <p>Nothing running right now. Agents, media and tournaments will appear here as they start.</p>
  return (
    <>
      <div className="dashboard-rows">
        {agents.map(({ id, name, status, swarmName }) => (
          <AgentRow key={id} id={id} name={name} status={status} swarmName={swarmName} />
        ))}
        {media.map((job) => (
          <MediaRow key={job.id} job={job} />
        ))}
        {tournaments.map(({ id, name, line }) => (
          <div key={id} className="row">
            <span>
              Tournament “{name}”<small>{line}</small>
            </span>
          </div>
        ))}
      </div>
      {limited && <p>Media on the host PC is not shown in web mode.</p>}
    </>
  )
}

const firstActive = (agents: ReadonlyMap<string, Agent>) =>
  agents.values().filter(isActive).take(SHOWN).toArray()

function useActiveAgents(): Agent[] {
  const all = useAppStore((state) => state.agents)
  const [shown, show] = useState(() => firstActive(all))
  const shownAt = useRef(-REST)
  useEffect(() => {
    const timer = setTimeout(
      () => {
        const active = firstActive(all)
        if (active.length) shownAt.current = performance.now()
        show(active)
      },
      shownAt.current + REST - performance.now(),
    )
    return () => clearTimeout(timer)
  }, [all])
  return shown
}

const AgentRow = memo(function AgentRow({
  id,
  name,
  status,
  swarmName,
}: Pick<Agent, 'id' | 'name' | 'status' | 'swarmName'>) {
  return (
    <button
      type="button"
      className="row"
      aria-label={`Open agent ${name}, ${status}`}
      onClick={() => useAppStore.getState().setUi({ right: 'agents', agentId: id })}
    >
      <span>
        {name}
        <small>{swarmName ? `${status} · ${swarmName}` : status}</small>
      </span>
      <small>Open</small>
    </button>
  )
})

function MediaRow({ job: { kind, label, status, position, progress } }: { job: MediaEntry }) {
  const name = `${kind === 'video' ? 'Video' : 'Photo'}: ${label || '(no words)'}`
  return (
    <div className="row">
      <span>{name}</span>
      <Meter value={progress} label={name} />
      <small>{position === null ? status : `${status} · ${position} ahead`}</small>
    </div>
  )
}
