import { Maximize, ZoomIn, ZoomOut } from 'lucide-react'
import { useEffect, useEffectEvent, useMemo, useState } from 'react'
import { type Agent, type AgentStatus, oldestFirst } from '../../../../common/agents/agent.ts'
import {
  buildSwarmGraph,
  layoutGraph,
  type SwarmGraphData,
  type SwarmGraphNode,
} from '../../../../common/agents/graph.ts'
import { api } from '../../../api/client.ts'
import { IconButton } from '../../widgets/buttons.tsx'
import { SearchBox } from '../../widgets/fields.tsx'
import { openAgent } from '../commands.ts'
import { lookOf } from '../status.tsx'
import { GraphDrawing } from './GraphDrawing.tsx'
import './graph.css'
import { clampTo } from '../../../../common/numbers.ts'

const READ_EVERY = 5000
const ZOOM = { step: 1.25, least: 0.5, most: 2.5 }

const graphStatusChips: AgentStatus[] = ['running', 'queued', 'waiting', 'done', 'error']

interface SwarmGraphProps {
  agents: Agent[]
  swarmId: string
  swarmName: string
  live: boolean
}

/** A swarm from its goal to its answer. Workers are folded into their areas; one area at a time unfolds. */
export function SwarmGraph(props: SwarmGraphProps) {
  const [area, setArea] = useState<string | null>(null)
  const [search, setSearch] = useState('')
  const [status, setStatus] = useState<AgentStatus>()
  const [zoom, setZoom] = useState(1)
  const graph = useGraph(props, area)

  const wanted = search.trim().toLowerCase()
  const isDimmed = (node: SwarmGraphNode) =>
    (!!status && node.kind !== 'goal' && node.status !== status) ||
    (!!wanted && ![node.label, node.area].some((text) => text?.toLowerCase().includes(wanted)))

  function press(node: SwarmGraphNode): void {
    if (node.agentId) openAgent(node.agentId)
    else if (node.kind === 'area') setArea(node.area === area ? null : node.area)
    else if (node.kind === 'overflow') setSearch(node.area ?? '')
  }
  const zoomBy = (factor: number) => () => setZoom(clampTo(zoom * factor, ZOOM))

  return (
    <section className="stack mt-1 agents-graph" aria-label={`Swarm graph for ${props.swarmName}`}>
      <div className="agents-bar" data-steps>
        <SearchBox
          label="Search graph nodes"
          hint="Search agents or areas"
          text={search}
          onChange={setSearch}
        />
        <IconButton icon={ZoomIn} label="Zoom in" onClick={zoomBy(ZOOM.step)} />
        <IconButton icon={ZoomOut} label="Zoom out" onClick={zoomBy(1 / ZOOM.step)} />
        <IconButton icon={Maximize} label="Fit graph" onClick={() => setZoom(1)} />
      </div>
      {/* The chips bear the colours and signs of the nodes, and so are their legend. */}
      <fieldset aria-label="Legend">
        <div className="agents-chips">
          {graphStatusChips.map((one) => (
            <StatusChip
              key={one}
              status={one}
              isChosen={one === status}
              onPress={() => setStatus(one === status ? undefined : one)}
            />
          ))}
        </div>
        <p className="note">
          Goal → areas → workers → merge → final
          {area && (
            <span className="block">
              Expanded: {area}{' '}
              <button type="button" className="link" onClick={() => setArea(null)}>
                show clusters only
              </button>
            </span>
          )}
        </p>
      </fieldset>
      <GraphDrawing
        {...{ graph, zoom, isDimmed, wanted }}
        isLive={props.live}
        expanded={area}
        onPress={press}
      />
    </section>
  )
}

function StatusChip({
  status,
  isChosen,
  onPress,
}: {
  status: AgentStatus
  isChosen: boolean
  onPress(): void
}) {
  const { icon: Icon, tone } = lookOf(status)
  return (
    <button type="button" className="chip" aria-pressed={isChosen} data-tone={tone} onClick={onPress}>
      <Icon /> {status}
    </button>
  )
}

/**
 * The core's graph, as long as no agent has changed since it was asked for. Otherwise, and when it does not come,
 * the same is built from the store: the drawing never lags behind the counts above it.
 */
function useGraph({ agents, swarmId, swarmName: name, live }: SwarmGraphProps, expandedArea: string | null) {
  const url = `/api/swarms/${swarmId}/graph${expandedArea ? `?area=${encodeURIComponent(expandedArea)}` : ''}`
  const [served, setServed] = useState<{ url: string; agents: Agent[]; graph?: SwarmGraphData }>()
  const read = useEffectEvent(async (url: string, signal: AbortSignal) => {
    const graph = await api<SwarmGraphData>(url, { signal }).catch(() => undefined)
    if (!signal.aborted) setServed({ url, agents, graph })
  })
  useEffect(() => {
    const stale = new AbortController()
    void read(url, stale.signal)
    const timer = live ? setInterval(() => read(url, stale.signal), READ_EVERY) : undefined
    return () => {
      clearInterval(timer)
      stale.abort()
    }
  }, [url, live])

  const fresh = served?.url === url && served.agents === agents && served.graph?.nodes?.length && served.graph
  return useMemo(
    () =>
      layoutGraph(fresh || buildSwarmGraph(agents.toSorted(oldestFirst), { swarmId, name, expandedArea })),
    [fresh, agents, swarmId, name, expandedArea],
  )
}
