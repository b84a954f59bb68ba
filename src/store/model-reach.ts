/** Which models can answer now, as far as the window knows: no screen should begin with one that cannot. */
import { DEFAULT_MODEL, isDefaultModel } from '../../common/models/default-model.ts'
import type { ModelRef } from '../../common/models/models.ts'
import type { AppState } from './state.ts'

/** Also one that could not be checked just now. */
export const hasRouterKey = ({ status }: AppState): boolean =>
  !!(status?.openrouter.connected || status?.openrouter.error)

/** There is no account, or the router does not offer it. */
export function lacksDefaultModel(state: AppState): boolean {
  const { settings, status, models } = state
  if (!settings || !status) return false
  const listed = models.openrouter.find(isDefaultModel)
  return !hasRouterKey(state) || !listed || !(listed.free || settings.allowPaidModels)
}

/** Without an account, the chats' local model stands in for the default one. */
export function agentModelIn(state: AppState): ModelRef {
  const { agentModel = DEFAULT_MODEL, chatModel } = state.settings ?? {}
  const needsStandIn = isDefaultModel(agentModel) && state.status && !hasRouterKey(state)
  return needsStandIn && chatModel?.provider === 'local' ? chatModel : agentModel
}
