import { getHeapStatistics } from 'node:v8'
import type { AgentLoad } from '../../../common/agents/agent.ts'
import type { App } from '../../../common/app.ts'
import { StatusError } from '../../../common/errors.ts'
import { is } from '../../../common/shape.ts'
import { isFileAddress, keyedAddress } from '../../system/address-key.ts'
import { isOwnAddress } from '../../system/own-address.ts'
import type { Routes } from '../route.ts'

const MB = 1024 * 1024

export function registerLoadRoute({ host }: Routes, app: App): void {
  host('GET', '/api/agent-stats', (): AgentLoad => {
    const { orGate, retries } = app.models
    const { heapUsed, rss } = process.memoryUsage()
    return {
      running: app.agents.running,
      queued: app.agents.queue.size,
      modelRequestsInFlight: orGate.active,
      modelRequestsWaiting: orGate.queue.length,
      retries,
      heapMB: Math.round(heapUsed / MB),
      heapLimitMB: Math.round(getHeapStatistics().heap_size_limit / MB),
      rssMB: Math.round(rss / MB),
      heldForMemory: orGate.heldForMemory,
    }
  })
}

export function registerOpenRoute({ host }: Routes, app: App): void {
  host('POST', '/api/open', { url: is.plain, path: is.plain }, async ({ body: { url, path } }) => {
    if (url) await app.bridge.openExternal(withoutToken(app, String(url)))
    const refusal = path && (await app.bridge.openPath(String(path)))
    if (refusal) throw new Error(refusal)
    return { ok: true }
  })
}

/**
 * Other programs never get the launch token. Where the system's browser is to show a stored file, the
 * address carries the key of that one file.
 */
function withoutToken(app: App, url: string): string {
  const address = URL.parse(url, app.baseUrl)
  if (!address || !isOwnAddress(app, address.href)) {
    if (url.includes(app.token)) throw new StatusError(400, 'That address cannot be opened elsewhere.')
    return url
  }
  const id = address.pathname.split('/').at(-1)!
  if (!isFileAddress(address) || app.store.getPrivateFile(id)) {
    throw new StatusError(400, 'That page is only shown inside the program.')
  }
  return keyedAddress(address).href
}
