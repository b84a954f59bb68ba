/** The benchmark's model server, a process of its own. The newest question says how it answers. */
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { FAKE_MODELS } from '../../test/fakes/model-server.ts'
import { chunk, END } from './chunk.ts'

/** A word that tells when it left. */
const stampedWord = () => `${(performance.timeOrigin + performance.now()).toFixed(2)} `

/** "Steady 100 for 10": so many words a second, for so many seconds. */
function steady(res: ServerResponse, perSecond: number, seconds: number): void {
  const last = perSecond * seconds
  const started = performance.now()
  let sent = 0
  const timer = setInterval(() => {
    const due = Math.min(last, Math.floor(((performance.now() - started) * perSecond) / 1000))
    while (sent < due) {
      res.write(chunk(stampedWord()))
      sent++
    }
    if (sent < last) return
    clearInterval(timer)
    res.end(END)
  }, 1000 / perSecond)
}

const long = new Map<number, Buffer>()

const server = createServer(async (req, res) => {
  if (req.method === 'GET') return void res.end(JSON.stringify({ data: FAKE_MODELS }))
  let body = ''
  for await (const piece of req) body += piece
  const [, words] = /Burst (\d+)(?!.*Burst)/s.exec(body) ?? []
  const [, perSecond, seconds] = /Steady (\d+) for (\d+)/.exec(body) ?? []
  res.writeHead(200, { 'content-type': 'text/event-stream' })
  if (words) {
    const count = Number(words)
    if (!long.has(count)) long.set(count, Buffer.from(chunk(' word').repeat(count) + END))
    res.end(long.get(count))
  } else if (perSecond) steady(res, Number(perSecond), Number(seconds))
  else res.end(chunk(stampedWord()) + END)
})
server.listen(0, '127.0.0.1', () => process.send?.((server.address() as AddressInfo).port))
process.once('disconnect', () => process.exit())
