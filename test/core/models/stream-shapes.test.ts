/** What real model servers send, byte for byte where it matters. */
import { beforeAll, expect, test } from 'vitest'
import { frame } from '../../fakes/model-stream.ts'
import { type ModelApp, modelApp } from './model-app.ts'

let it: ModelApp
beforeAll(async () => {
  it = await modelApp()
  it.app.models.retryDelay = () => 1
  return () => it[Symbol.asyncDispose]()
})

/** Asks a server that answers every request with these bytes. */
async function ask(body: string, status = 200) {
  let requests = 0
  it.model.on('POST /chat/completions', (_, res) => {
    requests++
    res.writeHead(status, { 'content-type': body.startsWith('{') ? 'application/json' : 'text/event-stream' })
    res.end(body)
  })
  const outcome = await it.app.models
    .complete({
      ref: { provider: 'openrouter', id: 'fake/small-free' },
      messages: [{ role: 'user', content: 'Hello?' }],
      callbacks: { onText() {} },
    })
    .catch((error: Error) => ({ error: error.message }))
  return { ...outcome, requests }
}

const DONE = frame('[DONE]')
const words = frame({ choices: [{ delta: { content: 'Half' } }] })
const call = (place: object, name: string | undefined, args: unknown) => ({
  ...place,
  function: { name, arguments: args },
})

const A = '{"path":"a"}'
const B = '{"path":"b"}'
const one = [{ id: 'c1', name: 'list', args: A }]
const two = [...one, { id: 'c2', name: 'list', args: B }]

test.each<[string, fragments: object[], calls: object[]]>([
  [
    'whole calls under one index (Ollama)',
    [call({ index: 0, id: 'c1' }, 'list', A), call({ index: 0, id: 'c2' }, 'list', B)],
    two,
  ],
  ['whole calls without an index', [call({ id: 'c1' }, 'list', A), call({ id: 'c2' }, 'list', B)], two],
  [
    'whole calls with neither index nor id',
    [call({ id: '' }, 'list', A), call({ id: '' }, 'list', B)],
    two.map((made, i) => ({ ...made, id: expect.stringMatching(`^call_\\d+_${i}$`) })),
  ],
  [
    'streamed calls under one index',
    [
      call({ index: 0, id: 'c1' }, 'list', ''),
      call({ index: 0 }, undefined, A),
      call({ index: 0, id: 'c2' }, 'list', ''),
      call({ index: 0, id: null }, undefined, B),
    ],
    two,
  ],
  [
    'calls that stream in turns',
    [
      call({ index: 0, id: 'c1' }, 'list', '{"path":'),
      call({ index: 1, id: 'c2' }, 'list', '{"path":'),
      call({ index: 0 }, undefined, '"a"}'),
      call({ index: 1 }, undefined, '"b"}'),
    ],
    two,
  ],
  [
    'name and id in every fragment',
    [call({ index: 0, id: 'c1' }, 'list', '{"path":'), call({ index: 0, id: 'c1' }, 'list', '"a"}')],
    one,
  ],
  [
    'a fresh id in every fragment',
    [call({ index: 0, id: 'c1' }, 'list', '{"path":'), call({ index: 0, id: 'x' }, '', '"a"}')],
    one,
  ],
  ['a name in pieces', [call({ index: 0, id: 'c1' }, 'li', ''), call({ index: 0 }, 'st', A)], one],
  ['arguments as a record (llama.cpp)', [call({ index: 0, id: 'c1' }, 'list', { path: 'a' })], one],
])('tool calls: %s', async (_, fragments, toolCalls) => {
  const frames = fragments.map((fragment) => frame({ choices: [{ delta: { tool_calls: [fragment] } }] }))
  expect(await ask(frames.join('') + DONE)).toMatchObject({ toolCalls })
})

const SAID = 'Failed to generate: the prompt is too long'
const failure = { code: 400, message: SAID }
const passedOn = { error: { message: 'Provider returned error', metadata: { raw: { error: failure } } } }

test.each<[string, body: string, status?: number]>([
  ['an error field (llama.cpp)', `${words}error: ${JSON.stringify(failure)}\n\n${DONE}`],
  ['an event named error', `${words}event: error\n${frame(SAID)}${DONE}`],
  ['an error in the choice', words + frame({ choices: [{ error: failure, finish_reason: 'error' }] }) + DONE],
  ['an object that is an error (vLLM)', words + frame({ object: 'error', ...failure }) + DONE],
  ['a type and a message', words + frame({ error_type: 'validation', error_message: SAID }) + DONE],
  ['an error that is a text', words + frame({ error: SAID, error_type: 'validation' }) + DONE],
  ['plain JSON in place of a stream', JSON.stringify({ error: failure })],
  ['the same over several lines', `\n\n${JSON.stringify({ error: failure }, null, 2)}\n`],
  ["another server's words, passed on as a record", frame(passedOn)],
  ['the same in a refusal', JSON.stringify(passedOn), 400],
])("a failure ends in the server's words: %s", async (_, body, status) => {
  const error = status ? `openrouter error ${status}: ${SAID}` : `openrouter: ${SAID}`
  expect(await ask(body, status)).toEqual({ error, requests: 1 })
})

test('a whole answer in plain JSON counts, and a busy server is asked again', async () => {
  const whole = { choices: [{ message: { content: 'Hello.' }, finish_reason: 'stop' }] }
  expect(await ask(JSON.stringify(whole))).toMatchObject({ content: 'Hello.', requests: 1 })
  const busy = JSON.stringify({ error: { code: 429, message: 'Slow down' } })
  expect(await ask(busy)).toEqual({ error: 'openrouter: Slow down', requests: 8 })
})

test('a refusal that comes beside an empty text is the answer', async () => {
  const refusals = ['I cannot ', 'help with that.'].map((refusal) => ({ delta: { content: null, refusal } }))
  const frames = [...refusals, { delta: {}, finish_reason: 'stop' }].map((choice) =>
    frame({ choices: [choice] }),
  )
  expect(await ask(frames.join('') + DONE)).toMatchObject({
    content: 'I cannot help with that.',
    requests: 1,
  })
})

test('figures that a service writes as texts are counted as numbers', async () => {
  const usage = { prompt_tokens: '12', completion_tokens: 5, cost: '0.25' }
  expect(
    await ask(words + frame({ choices: [{ delta: {}, finish_reason: 'stop' }], usage }) + DONE),
  ).toMatchObject({
    usage: { prompt: 12, completion: 5, cost: 0.25 },
  })
})
