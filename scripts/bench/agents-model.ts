/**
 * The model server of the agents' benchmark, a process of its own: two tool calls, then a report.
 * It also plays the contestants and judges of a tournament.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { FAKE_MODELS } from '../../test/fakes/model-server.ts'
import { chunk, END } from './chunk.ts'

/** Milliseconds that a step takes. With them all agents are at work at the same time, as they really are. */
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

const server = createServer(async (req, res) => {
  if (req.method === 'GET') return void res.end(JSON.stringify({ data: FAKE_MODELS }))
  let body = ''
  for await (const piece of req) body = (body + piece.subarray(-TAIL)).slice(-TAIL)
  res.writeHead(200, { 'content-type': 'text/event-stream' })
  if (body.includes('Hello')) return void res.end(chunk('Hi.') + END)
  if (body.includes('response tournament'))
    return void setTimeout(() => res.end(chunk(CONTEST) + USAGE + END), THINKING)
  const step = body.split('"role":"tool"').length
  const words = chunk('A finding. ').repeat(step < STEPS ? 5 : 40)
  setTimeout(() => res.end(words + (step < STEPS ? toolCall(step) : '') + USAGE + END), THINKING)
})
server.keepAliveTimeout = 60_000
server.listen({ port: 0, host: '127.0.0.1', backlog: 8192 }, () =>
  process.send?.((server.address() as AddressInfo).port),
)
process.once('disconnect', () => process.exit())
