import { Activity, useEffect, useLayoutEffect, useRef } from 'react'
import { ELEMENT_IDS } from '../../constants.ts'
import { later } from '../../slots/later.ts'
import { useAppStore } from '../../store/store.ts'
import { worksByKey } from '../widgets/typing.ts'
import { AgentList } from './AgentList.tsx'
import './agents.css'

const AgentDetail = later(() => import('./detail/AgentDetail.tsx'), 'AgentDetail')
const NewAgentForm = later(() => import('./NewAgentForm.tsx'), 'NewAgentForm')

/** Where the person watches and steers what works in the background: all of it, one agent, or a new one. */
export function AgentsPanel() {
  const agentId = useAppStore((state) => state.ui.agentId)
  const agent = useAppStore((state) => state.agents.get(agentId ?? ''))
  const isNew = useAppStore((state) => !!state.ui.newAgent)
  const mode = isNew ? 'form' : agent ? 'detail' : 'list'
  const panel = useFocusAcross(mode)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the store reads which agent is open
  useEffect(() => void useAppStore.getState().watchAgent(), [agentId])
  return (
    <aside
      ref={panel}
      id={ELEMENT_IDS.agentsPanel}
      className="agents-panel"
      aria-label="Agents"
      tabIndex={-1}
      data-drop-target="agents"
    >
      {/* Whoever comes back finds the list as they left it: scrolled, unfolded, in the graph. */}
      <Activity mode={mode === 'list' ? 'visible' : 'hidden'}>
        <AgentList />
      </Activity>
      {isNew ? <NewAgentForm /> : agent && <AgentDetail key={agent.id} agent={agent} />}
    </aside>
  )
}

/**
 * The button that led to another mode goes with its own: the panel keeps the focus. Whoever works by key and comes back
 * to the list goes on at what led out of it.
 */
function useFocusAcross(mode: string) {
  const panel = useRef<HTMLElement>(null)
  const shown = useRef(mode)
  const opener = useRef<HTMLElement>(null)
  useLayoutEffect(() => {
    const left = shown.current
    shown.current = mode
    const focused = document.activeElement as HTMLElement
    const isGone = !focused.checkVisibility()
    if (left === mode || !(isGone || focused === document.body)) return
    const isBack = mode === 'list' && worksByKey() && opener.current?.checkVisibility()
    ;(isBack ? opener : panel).current?.focus()
    if (left === 'list') opener.current = isGone ? focused : null
  }, [mode])
  return panel
}
