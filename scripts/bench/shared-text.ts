/** What a swarm's requests take of the memory when they all carry the same long text. */
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { App } from '../../common/app.ts'
import type { ContentPart, ModelRef } from '../../common/models/models.ts'
import { EventHub } from '../../core/events/hub.ts'
import { Models } from '../../core/models/models.ts'
import { Store } from '../../core/store/store.ts'
import { UsageLedger } from '../../core/usage/ledger.ts'
import { chunk, END } from './chunk.ts'
import { print } from './print.ts'
import { freshFolder, startModel } from './surroundings.ts'

const REQUESTS = 300
const LINE = 'It is "quoted" é.\n'
const LINES = 220_000

export async function benchSharedText(): Promise<void> {
  using _model = await startModel('shared-text.ts')
  await using folder = await freshFolder()
  const store = new Store(folder.path)
  store.setSecret('openrouterKey', 'bench')
  store.saveSettings({ allowPaidModels: true, maxModelRequests: 0 })
  const events = new EventHub()
  const openrouter = { recheck: async () => {} } as unknown as App['openrouter']
  const app = { store, events, usage: new UsageLedger(store, events), openrouter } as App
  const models = (app.models = new Models(app))
  const ref: ModelRef = { provider: 'openrouter', id: 'm' }

  const shared: ContentPart = { type: 'text', text: LINE.repeat(LINES) }
  const before = process.memoryUsage().rss
  let most = before
  const watch = setInterval(() => {
    most = Math.max(most, process.memoryUsage().rss)
  }, 5)
  const ask = (_: unknown, i: number) =>
    models.complete({
      ref,
      messages: [{ role: 'user', content: [shared, { type: 'text', text: `Part ${i}` }] }],
    })
  await Promise.all(Array.from({ length: REQUESTS }, ask))
  clearInterval(watch)
  store.close()
  const taken = `${((most - before) / 1e6).toFixed(0)} MB more`
  print(`${REQUESTS} requests share a text of 4 MB`, taken, 'less than 100 MB')
}

/** Answers when all requests have come. */
function serve(): void {
  const waiting: ServerResponse[] = []
  const server = createServer((req, res) => {
    req.resume().on('end', () => {
      if (req.method === 'GET') return res.end('{"data":[]}')
      waiting.push(res)
      if (waiting.length === REQUESTS) for (const one of waiting.splice(0)) one.end(chunk('ok') + END)
    })
  })
  server.listen(0, '127.0.0.1', () => process.send!((server.address() as AddressInfo).port))
}

if (import.meta.main) serve()
