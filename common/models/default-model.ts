import type { ModelRef } from './models.ts'

/** The free model that every new installation uses. */
export const DEFAULT_AGENT_MODEL = 'stealth/crouton-alpha'
export const DEFAULT_MODEL: Readonly<ModelRef> = { provider: 'openrouter', id: DEFAULT_AGENT_MODEL }
export const DEFAULT_MODEL_LABEL = 'Crouton'

export const isDefaultModel = ({ provider, id }: ModelRef) =>
  provider === DEFAULT_MODEL.provider && id === DEFAULT_MODEL.id
