/**
 * What a swarm's requests take of the memory (`npm run bench` tells how quickly answers are read):
 *
 *     node_modules/.bin/node test/core/models/load.ts
 */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { App } from '../../../common/app.ts'
import type { ContentPart, ModelRef } from '../../../common/models.ts'
import { config } from '../../../core/config.ts'
import { Models } from '../../../core/models/models.ts'

const REQUESTS = 300
const SHARED_TEXT = 4_000_000

const chunk = (content: string) =>
  `data: ${JSON.stringify({ id: 'gen-1', object: 'chat.completion.chunk', model: 'm', choices: [{ index: 0, delta: { role: 'assistant', content }, finish_reason: null }] })}\n\n`

/** Runs in a process of its own and answers when all requests have come. */
function serve(): void {
  const waiting: ServerResponse[] = []
  const server = createServer((req, res) => {
    req.resume().on('end', () => {
      waiting.push(res)
      if (waiting.length === REQUESTS)
        for (const one of waiting.splice(0)) one.end(`${chunk('ok')}data: [DONE]\n\n`)
    })
  })
  server.listen(0, '127.0.0.1', () => process.send!((server.address() as AddressInfo).port))
}

async function measure(): Promise<void> {
  const server = fork(import.meta.filename, ['serve'])
  const [port] = await once(server, 'message')
  config.openrouterApi = `http://127.0.0.1:${port}`
  const app = {
    store: { settings: { allowPaidModels: true, maxModelRequests: 0 }, getSecret: () => 'key' },
    events: { emit() {} },
    usage: { record() {} },
  } as unknown as App
  const models = new Models(app)
  const ref: ModelRef = { provider: 'openrouter', id: 'm' }

  const shared: ContentPart = { type: 'text', text: 'It is "quoted" é.\n'.repeat(SHARED_TEXT / 18) }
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
  console.log(
    `${REQUESTS} requests with a shared text of 4 MB: ${((most - before) / 1e6).toFixed(0)} MB more`,
  )
  server.kill()
}

if (process.argv[2] === 'serve') serve()
else await measure()
