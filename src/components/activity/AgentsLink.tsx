import type { ToolPart } from '../../../common/chats/messages.ts'
import { useUiText } from '../../i18n/language.ts'
import { canOpen } from '../../slots/openable.ts'
import { panels } from '../../slots/panels.ts'
import { useAppStore } from '../../store/store.ts'

/** Leads to the agents that the steps have started. */
export function AgentsLink({ steps }: { steps: ToolPart[] }) {
  const web = useAppStore((state) => state.web)
  const t = useUiText()
  const ids = new Set(steps.flatMap(({ meta }) => (Array.isArray(meta?.agentIds) ? meta.agentIds : [])))
  if (!ids.size || !canOpen(panels.agents, web)) return null
  const [agentId] = ids.size === 1 ? ids : [null]
  return (
    <button
      type="button"
      className="link"
      onClick={() => useAppStore.getState().setUi({ right: 'agents', agentId })}
    >
      {t(agentId ? 'watchAgent' : 'watchAgents')}
    </button>
  )
}
