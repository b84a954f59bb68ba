/**
 * How fast answers are read and what a swarm's requests take of the memory:
 *
 *     node_modules/.bin/node test/core/models/load.ts
 */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { createServer, request, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { App } from '../../../common/app.ts'
import type { ContentPart, ModelRef } from '../../../common/models.ts'
import { config } from '../../../core/config.ts'
import { Models } from '../../../core/models/models.ts'

const CHUNKS = 20_000
const ROUNDS = 15
const REQUESTS = 300
const SHARED_TEXT = 4_000_000

const chunk = (content: string) =>
  `data: ${JSON.stringify({ id: 'gen-1', object: 'chat.completion.chunk', model: 'm', choices: [{ index: 0, delta: { role: 'assistant', content }, finish_reason: null }] })}\n\n`

/** Runs in a process of its own: one address answers at once and at length, the other when all have come. */
function serve(): void {
  const long = Buffer.from(`${chunk(' word').repeat(CHUNKS)}data: [DONE]\n\n`)
  const waiting: ServerResponse[] = []
  const server = createServer((req, res) => {
    req.resume().on('end', () => {
      if (req.url?.startsWith('/long')) return res.end(long)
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
  const address = `http://127.0.0.1:${port}`
  const app = {
    store: { settings: { allowPaidModels: true, maxModelRequests: 0 }, getSecret: () => 'key' },
    events: { emit() {} },
    usage: { record() {} },
  } as unknown as App
  const models = new Models(app)
  const ref: ModelRef = { provider: 'openrouter', id: 'm' }

  const ours = async () => {
    config.openrouterApi = `${address}/long`
    await models.complete({ ref, messages: [{ role: 'user', content: 'Hi' }], callbacks: { onText() {} } })
  }
  const direct = () => readDirectly(`${address}/long`)
  const times = { ours: [] as number[], direct: [] as number[] }
  for (let round = 0; round < ROUNDS; round++) {
    times.ours.push(await clock(ours))
    times.direct.push(await clock(direct))
  }
  const [own, plain] = [median(times.ours), median(times.direct)]
  console.log(
    `${CHUNKS} chunks: ${own.toFixed(0)} ms, directly ${plain.toFixed(0)} ms (× ${(own / plain).toFixed(2)})`,
  )

  config.openrouterApi = `${address}/together`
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

/** The least that a client can do: read the lines and parse each chunk. */
function readDirectly(url: string): Promise<string> {
  return new Promise((resolve) => {
    request(url, { method: 'POST' }, (res) => {
      let text = ''
      let rest = ''
      res.setEncoding('utf8')
      res.on('data', (piece: string) => {
        const events = (rest + piece).split('\n\n')
        rest = events.pop()!
        for (const event of events)
          if (event !== 'data: [DONE]') text += JSON.parse(event.slice(6)).choices[0].delta.content
      })
      res.on('end', () => resolve(text))
    }).end('{}')
  })
}

async function clock(task: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now()
  await task()
  return performance.now() - startedAt
}

const median = (numbers: number[]) => numbers.sort((a, b) => a - b)[Math.floor(numbers.length / 2)]

if (process.argv[2] === 'serve') serve()
else await measure()
