import type { App } from '../../common/app.ts'
import type { LocalServer } from '../../common/models/models.ts'
import { itemsOf, recordOf } from '../../common/records.ts'
import { MINUTE } from '../../common/time.ts'
import { bearer, serverUrl } from './providers.ts'

const READ_TIMEOUT = 8000
const CHANGE_TIMEOUT = 15_000

/** Whether an Ollama answers there. Only such servers install and delete models; the others are lists to read. */
export const isOllama = ({ models }: App, server: LocalServer): boolean =>
  models.serverKinds.get(serverUrl(server)) === 'ollama' && !models.localAwayAt.has(server.id)

/** The server of that id, else the first that can install models. */
export async function requireOllama(app: App, id: string | undefined, refusal: string): Promise<LocalServer> {
  const find = () => {
    const servers = app.store.settings.localServers
    const server = id ? servers.find((one) => one.id === id) : servers.find((one) => isOllama(app, one))
    return server && isOllama(app, server) ? server : undefined
  }
  const known = find()
  if (known) return known
  await app.models.listLocal()
  const server = find()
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
export async function keepAlive(app: App, server: LocalServer, model: string): Promise<string | undefined> {
  const loaded = await readFrom(app, server, `${nativeBase(server)}/api/ps`).catch(() => {})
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
  })
  if (!reply.ok) throw new Error(`${what} failed (${reply.status})`)
}
