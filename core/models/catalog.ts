import { DEFAULT_AGENT_MODEL } from '../../common/models/default-model.ts'
import { WANTS_KEY, WANTS_OTHER_KEY } from '../../common/models/local-models.ts'
import type { InputKind, LocalServer, ModelInfo, ModelRef } from '../../common/models/models.ts'
import { errorText, safeJson } from '../../common/text.ts'
import { HOUR } from '../../common/time.ts'
import { config } from '../config.ts'
import { announceStatus } from '../status.ts'
import type { Models } from './models.ts'
import { bearer, requireServer, serverUrl } from './providers.ts'

const CATALOG_AGE = HOUR
const CATALOG_TIMEOUT = 15_000
/** After a request that timed out, nobody waits for the next ones for so long. */
const SILENCE = 60_000
const HERMES_TIMEOUT = 2000
/** The status bar waits for these. */
const LOOPBACK_TIMEOUT = 2500
const NETWORK_TIMEOUT = 8000

const UNKNOWN_CONTEXT = 128_000
const UNKNOWN_LOCAL_CONTEXT = 32_768
const HERMES_CONTEXT = 200_000
/** The router loads its flash models with less than they could take. */
const FLASH_CONTEXT = 16_384

async function fetchModels(
  base: string,
  headers: Record<string, string>,
  timeout: number,
): Promise<Response> {
  return fetch(`${base}/models`, { headers, signal: AbortSignal.timeout(timeout) })
}

export async function listLocal(models: Models): Promise<ModelInfo[]> {
  const { app } = models
  if (app.tenant) return []
  const errors: Record<string, string> = {}
  const lists = await Promise.all(
    app.store.settings.localServers.filter(serverUrl).map(async (server) => {
      try {
        return await askServer(server, app.store.getSecret(`serverKey:${server.id}`))
      } catch (error) {
        errors[server.id] = whyNot(error)
        return []
      }
    }),
  )
  models.localErrors = errors
  models.local = lists.flat()
  return models.local
}

/** A call has found the server gone. The status bar offers to start it, and so must not wait for its next look. */
export function noteDown(models: Models, { id }: LocalServer): void {
  const others = models.local.filter((model) => model.server !== id)
  if (others.length === models.local.length) return
  models.local = others
  void announceStatus(models.app)
}

async function askServer(server: LocalServer, key: string): Promise<ModelInfo[]> {
  const url = serverUrl(server)
  const near = /\/\/(127\.0\.0\.1|localhost)[:/]/.test(url)
  const reply = await fetchModels(url, bearer(key), near ? LOOPBACK_TIMEOUT : NETWORK_TIMEOUT)
  const { status } = reply
  const data = safeJson(await reply.text())?.data
  if (!Array.isArray(data)) {
    if (key && status === 401) throw new Error(WANTS_OTHER_KEY)
    throw new Error(REFUSALS[status] ?? `It answered ${status} without a list of models.`)
  }
  return data.map((model: unknown) => describeLocal(server, model))
}

function describeLocal(server: LocalServer, model: any): ModelInfo {
  const flash = server.id === 'router' && /flash/i.test(model.id)
  return {
    provider: 'local',
    id: model.id,
    name: model.id,
    server: server.id,
    serverName: server.name,
    status: model.status?.value ?? model.status ?? (server.id === 'heron' ? 'loaded' : null),
    context: model.meta?.n_ctx ?? (flash ? FLASH_CONTEXT : server.context),
    free: true,
    tools: true,
    ...inputsOf(server),
  }
}

function inputsOf({ inputs = ['text'] }: LocalServer): { inputs: InputKind[]; vision: boolean } {
  return { inputs, vision: inputs.includes('image') }
}

const REFUSALS: Record<number, string> = {
  401: WANTS_KEY,
  403: WANTS_OTHER_KEY,
  404: 'It answers, but has no list of models at this address. Most addresses end in /v1.',
}

const NO_ADDRESS = 'This is not a web address. One looks like http://127.0.0.1:11434/v1.'

export const BROKEN_OFF = 'The connection to the server broke off.'

const FAULTS: Record<string, string> = {
  ECONNREFUSED: 'Nothing answers at this address. Start the server, or check the number after the colon.',
  ENOTFOUND: 'No computer has this name. Check the address.',
  ERR_INVALID_URL: NO_ADDRESS,
  UND_ERR_SOCKET: BROKEN_OFF,
  'unknown scheme': NO_ADDRESS,
  'bad port': 'The number after the colon belongs to another kind of service.',
}

/** Why a local server gave nothing. `fetch` hides the reason in the cause. */
export function whyNot(error: unknown): string {
  const { name, cause = error } = error as Error
  if (name === 'TimeoutError') return 'It did not answer in time.'
  const { code, message } = (cause || {}) as { code?: string; message?: string }
  return FAULTS[code ?? ''] ?? FAULTS[message ?? ''] ?? errorText(cause)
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
  const { prompt = 0, completion = 0, request = 0 } = model.pricing ?? {}
  const inputs: InputKind[] = model.architecture?.input_modalities ?? []
  return {
    provider: 'openrouter',
    id: model.id,
    name: model.name,
    description: model.description,
    context: model.context_length,
    free: Number(prompt) + Number(completion) + Number(request) === 0,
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
  if (provider !== 'local') {
    const inputs: InputKind[] = ['text', 'image']
    return { provider, id, name: id, free: true, vision: true, context: HERMES_CONTEXT, inputs, tools: false }
  }
  if (!models.local.length) await models.listLocal()
  const server = requireServer(models, ref)
  const listed = models.local.find((model) => model.id === id && model.server === server.id)
  return {
    provider,
    id,
    name: id,
    server: server.id,
    context: listed?.context ?? server.context ?? UNKNOWN_LOCAL_CONTEXT,
    free: true,
    tools: true,
    ...inputsOf(server),
  }
}
