/**
 * The benchmarks' model server, a process of its own. The newest question says how it answers; an agent makes two tool
 * calls, then its report. It also plays the contestants and judges of a tournament.
 */
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { FAKE_MODELS } from '../../test/fakes/model-server.ts'
import { chunk, END } from './chunk.ts'

/** Milliseconds that an agent's step takes. With them all are at work at the same time, as they really are. */
const THINKING = Number(process.argv[2])
const STEPS = 3
/** Of a request only its end is kept: it may carry a picture. */
const TAIL = 20_000

const call = { name: 'recall_tool_result', arguments: '{"id":"notes"}' }
const toolCall = (step: number) => {
  const delta = { tool_calls: [{ index: 0, id: `call_${step}`, function: call }] }
  return `data: ${JSON.stringify({ choices: [{ index: 0, delta, finish_reason: 'tool_calls' }] })}\n\n`
}
const USAGE = `data: ${JSON.stringify({ choices: [], usage: { prompt_tokens: 900, completion_tokens: 40 } })}\n\n`

/** Three kilobytes that pass as a contestant's answer and as a judge's verdict. */
const CONTEST = JSON.stringify({
  answer: 'A finding about the topic. '.repeat(100),
  key_points: ['The topic has 3 findings', 'None of them is new'],
  evidence: [{ claim: 'Findings', support: 'Counted', source: 'general knowledge' }],
  caveats: [],
  confidence: 0.8,
  winner: 'A',
  reason: 'It says more.',
})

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

function workOfAgent(body: string): string {
  if (body.includes('response tournament')) return chunk(CONTEST)
  const step = body.split('"role":"tool"').length
  return chunk('A finding. ').repeat(step < STEPS ? 5 : 40) + (step < STEPS ? toolCall(step) : '')
}

const long = new Map<number, Buffer>()

const server = createServer(async (req, res) => {
  if (req.method === 'GET') return void res.end(JSON.stringify({ data: FAKE_MODELS }))
  let body = ''
  for await (const piece of req) body = (body + piece.subarray(-TAIL)).slice(-TAIL)
  const [, words] = /Burst (\d+)(?!.*Burst)/s.exec(body) ?? []
  const [, perSecond, seconds] = /Steady (\d+) for (\d+)/.exec(body) ?? []
  res.writeHead(200, { 'content-type': 'text/event-stream' })
  if (words)
    res.end(
      long.getOrInsertComputed(Number(words), (count) => Buffer.from(chunk(' word').repeat(count) + END)),
    )
  else if (perSecond) steady(res, Number(perSecond), Number(seconds))
  else if (body.includes('Hello')) res.end(chunk(stampedWord()) + END)
  else setTimeout(() => res.end(workOfAgent(body) + USAGE + END), THINKING)
})
server.keepAliveTimeout = 60_000
server.listen({ port: 0, host: '127.0.0.1', backlog: 8192 }, () =>
  process.send?.((server.address() as AddressInfo).port),
)
process.once('disconnect', () => process.exit())
