import type { ToolPart } from '../../../common/chats/messages.ts'
import { useAppStore } from '../../store/store.ts'
import { canOpen } from '../frame/registry/entry.ts'
import { panels } from '../frame/registry/panels.ts'

/** Leads to the agents that the steps have started. */
export function AgentsLink({ steps }: { steps: ToolPart[] }) {
  const web = useAppStore((state) => state.web)
  const ids = new Set(steps.flatMap(({ meta }) => (Array.isArray(meta?.agentIds) ? meta.agentIds : [])))
  if (!ids.size || !canOpen(panels.agents, web)) return null
  const [agentId] = ids.size === 1 ? ids : [null]
  return (
    <button
      type="button"
      className="link"
      onClick={() => useAppStore.getState().setUi({ right: 'agents', agentId })}
    >
      {agentId ? 'Watch the agent' : 'Watch the agents'}
    </button>
  )
}
