import { safeJson } from '../../common/json.ts'
import { DEFAULT_AGENT_MODEL } from '../../common/models/default-model.ts'
import type { InputKind, ModelInfo, ModelRef } from '../../common/models/models.ts'
import { HOUR } from '../../common/time.ts'
import { config } from '../config.ts'
import { localInfo } from './local-list.ts'
import type { Models } from './models.ts'

const CATALOG_AGE = HOUR
const CATALOG_TIMEOUT = 15_000
/** After a request that timed out, nobody waits for the next ones for so long. */
const SILENCE = 60_000
const HERMES_TIMEOUT = 2000

const UNKNOWN_CONTEXT = 128_000
const HERMES_CONTEXT = 200_000

async function fetchModels(
  base: string,
  headers: Record<string, string>,
  timeout: number,
): Promise<Response> {
  return fetch(`${base}/models`, { headers, signal: AbortSignal.timeout(timeout) })
}

/** The router's catalog, at most an hour old; whoever comes while it is on its way waits for it too. */
export function listOpenRouter(models: Models, force: boolean): Promise<ModelInfo[]> {
  const { catalog } = models
  if (!force && catalog.list.length && Date.now() - catalog.at < CATALOG_AGE) {
    return Promise.resolve(catalog.list)
  }
  catalog.request ??= fetchCatalog()
    .then(
      (list) => Object.assign(catalog, { list, at: Date.now() }).list,
      (error) => {
        if (error.name === 'TimeoutError') catalog.silentAt = Date.now()
        return catalog.list
      },
    )
    .finally(() => {
      catalog.request = undefined
    })
  const silent = !force && Date.now() - (catalog.silentAt ?? 0) < SILENCE
  return silent ? Promise.resolve(catalog.list) : catalog.request
}

/** The router's catalog as it is now; fails where the router gives none. */
export async function fetchCatalog(): Promise<ModelInfo[]> {
  const reply = await fetchModels(config.openrouterApi, {}, CATALOG_TIMEOUT)
  const data = safeJson(await reply.text())?.data
  if (!Array.isArray(data)) throw new Error(`HTTP ${reply.status} without a list of models.`)
  const rank = (model: ModelInfo) => (model.id === DEFAULT_AGENT_MODEL ? 0 : model.free ? 1 : 2)
  const { compare } = new Intl.Collator()
  return data.map(describeRouted).sort((a, b) => rank(a) - rank(b) || compare(a.name, b.name))
}

function describeRouted(model: any): ModelInfo {
  const { prompt = 0, completion = 0, request = 0, input_cache_read: remembered } = model.pricing ?? {}
  const inputs: InputKind[] = model.architecture?.input_modalities ?? []
  return {
    provider: 'openrouter',
    id: model.id,
    name: model.name,
    description: model.description,
    context: model.context_length,
    free: Number(prompt) + Number(completion) + Number(request) === 0,
    price: {
      prompt: Number(prompt),
      completion: Number(completion),
      ...(remembered && { remembered: Number(remembered) }),
    },
    vision: inputs.includes('image'),
    inputs,
    tools: !!model.supported_parameters?.includes('tools'),
    reasoning: model.reasoning ?? null,
  }
}

export async function listHermes(models: Models): Promise<ModelInfo[]> {
  if (models.app.tenant) return []
  const ref: ModelRef = { provider: 'hermes', id: '' }
  try {
    const reply = await fetchModels(
      models.baseFor('hermes', ref),
      models.headersFor('hermes', ref),
      HERMES_TIMEOUT,
    )
    if (!reply.ok) return []
    const { data } = (await reply.json()) as { data: { id: string }[] }
    return data.map(({ id }) => ({
      provider: 'hermes',
      id,
      name: `Hermes · ${id}`,
      free: true,
      vision: true,
    }))
  } catch {
    return []
  }
}

export async function info(models: Models, ref: ModelRef): Promise<ModelInfo> {
  const { provider, id } = ref
  if (provider === 'openrouter') {
    const known = (await models.listOpenRouter()).find((model) => model.id === id)
    // What the catalog does not know may cost money.
    return (
      known ?? {
        provider,
        id,
        name: id,
        free: false,
        vision: false,
        context: UNKNOWN_CONTEXT,
        inputs: ['text'],
      }
    )
  }
  if (provider === 'local') return localInfo(models, ref)
  const inputs: InputKind[] = ['text', 'image']
  return { provider, id, name: id, free: true, vision: true, context: HERMES_CONTEXT, inputs, tools: false }
}
