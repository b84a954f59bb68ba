import type { ModelRef } from './models.ts'

/** The free model that every new installation uses. */
export const DEFAULT_AGENT_MODEL = 'stealth/crouton-alpha'
export const DEFAULT_MODEL: Readonly<ModelRef> = { provider: 'openrouter', id: DEFAULT_AGENT_MODEL }
export const DEFAULT_MODEL_LABEL = 'Crouton'

export const isDefaultModel = ({ provider, id }: ModelRef) =>
  provider === DEFAULT_MODEL.provider && id === DEFAULT_MODEL.id

/** The router's free models that stand in while it does not offer the default one, best first. */
export const FREE_FALLBACKS = ['nvidia/nemotron-3-ultra-550b-a55b:free', 'openrouter/free']
