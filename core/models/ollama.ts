import type { App } from '../../common/app.ts'
import type { LocalServer } from '../../common/models/models.ts'
import { itemsOf, recordOf } from '../../common/records.ts'
import { MINUTE, unlessStopped } from '../../common/time.ts'
import { bearer, serverUrl } from './providers.ts'
import { whyNot } from './server-faults.ts'

const READ_TIMEOUT = 8000
const CHANGE_TIMEOUT = 15_000

/** Of one that nobody has set up otherwise. */
export const OLLAMA_PORT = ':11434'

/**
 * Whether an Ollama stands there. Only such servers install and delete models; the others are lists to read. One that is
 * stopped is still one, and where none has answered yet, its usual address tells.
 */
export function isOllama({ models }: App, server: LocalServer): boolean {
  const url = serverUrl(server)
  const kind = models.serverKinds.get(url)
  return kind === undefined ? url.includes(OLLAMA_PORT) : kind === 'ollama'
}

/** The server of that id, else the first that can install models; one that answers, where there is any. */
export async function requireOllama(app: App, id: string | undefined, refusal: string): Promise<LocalServer> {
  const { models, store } = app
  const ollamas = () =>
    store.settings.localServers.filter((one) => (!id || one.id === id) && isOllama(app, one))
  const answering = () =>
    ollamas().find((one) => models.serverKinds.has(serverUrl(one)) && !models.localAwayAt.has(one.id))
  if (!answering()) await models.listLocal()
  const server = answering() ?? ollamas()[0]
  if (!server) throw new Error(refusal)
  return server
}

export function serverHeaders(app: App, server: LocalServer): Record<string, string> {
  return { 'Content-Type': 'application/json', ...bearer(app.store.getSecret(`serverKey:${server.id}`)) }
}

/** The server's own routes stand beside its `/v1`. */
export const nativeBase = (server: LocalServer) => serverUrl(server).replace(/\/v1$/, '')

/** Reads one of Ollama's lists. */
export async function readFrom(app: App, server: LocalServer, url: string): Promise<any> {
  const headers = serverHeaders(app, server)
  const reply = await fetch(url, { headers, signal: AbortSignal.timeout(READ_TIMEOUT) })
  if (!reply.ok) throw new Error(`HTTP ${reply.status}`)
  return reply.json()
}

/** How long the program has an Ollama keep a model, and the same with a minute for the clocks of two PCs. */
const KEEP = { asked: '30m', ms: 31 * MINUTE }

/**
 * By itself an Ollama lets go of a model after five minutes, and the next message would wait until it is loaded again
 * and has read the whole talk. Each request sets the time anew. Where somebody has set a longer one, nothing is asked:
 * that shows once the model is loaded.
 */
export async function keepAlive(
  app: App,
  server: LocalServer,
  model: string,
  signal?: AbortSignal,
): Promise<string | undefined> {
  const reading = readFrom(app, server, `${nativeBase(server)}/api/ps`)
  const loaded = await unlessStopped(reading, signal).catch(() => {})
  const { expires_at: until } =
    itemsOf(loaded?.models)
      .map(recordOf)
      .find(({ name }) => name === model) ?? {}
  return Date.parse(String(until)) < Date.now() + KEEP.ms ? KEEP.asked : undefined
}

/** Has Ollama change something; `what` names that in the failure. */
export async function change(
  app: App,
  server: LocalServer,
  what: string,
  [method, path]: [method: string, path: string],
  body: Record<string, unknown>,
): Promise<void> {
  const reply = await fetch(nativeBase(server) + path, {
    method,
    headers: serverHeaders(app, server),
    body: JSON.stringify(body),
    signal: AbortSignal.timeout(CHANGE_TIMEOUT),
  }).catch((error) => {
    throw new Error(whyNot(error, server.url))
  })
  if (!reply.ok) throw new Error(`${what} failed (${reply.status})`)
}
