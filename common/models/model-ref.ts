import type { ModelRef, ProviderName } from './models.ts'

/** Reads a model as people and models write it: `local:<id>`, `hermes:<id>`, `openrouter:<id>` or a bare id of the router. */
export function toModelRef(model: ModelRef | string | null | undefined, fallback: ModelRef): ModelRef {
  if (model && typeof model === 'object') return model
  const text = model?.trim()
  if (!text) return { ...fallback }
  const [, provider = 'openrouter', id] = /^(?:(local|hermes|openrouter):)?(.*)$/s.exec(text)!
  return { provider: provider as ProviderName, id: id || (provider === 'hermes' ? 'hermes-agent' : '') }
}
