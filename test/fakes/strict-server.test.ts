import { expect, test } from 'vitest'
import { DAY } from '../../common/time.ts'
import { startModelServer } from './model-server.ts'
import type { Traits } from './strict-server.ts'

const ask = (content: unknown) => ({ role: 'user', content })
const CALL = { id: 'abcdefgh1', type: 'function', function: { name: 'look', arguments: '{}' } }
const PICTURE = [{ type: 'image_url', image_url: { url: 'data:image/png;base64,AAAA' } }]
const LOOK = { type: 'function', function: { name: 'look', description: '', parameters: {} } }
const LONG = ask('word '.repeat(40_000))

async function send(traits: Traits, body: object, path = '/v1/chat/completions') {
  const model = (await startModelServer()).behaveLike(traits)
  try {
    const reply = await fetch(`${model.origin}${path}`, {
      method: 'POST',
      body: JSON.stringify({ model: 'small', stream: true, ...body }),
    })
    return { status: reply.status, text: await reply.text(), model }
  } finally {
    await model.close()
  }
}

test('each kind of server refuses in its own words', async () => {
  const blind: Traits['can'] = ['completion']
  const cases: [Traits, object, status: number, words: string][] = [
    [{ kind: 'llama-server' }, { messages: [LONG] }, 400, '"type":"exceed_context_size_error"'],
    [{ kind: 'vllm' }, { messages: [ask('Hi')], max_tokens: 16_384 }, 400, '16384 in the completion'],
    [{ kind: 'lm-studio' }, { messages: [LONG] }, 400, '>= n_ctx: 4096)'],
    [{ kind: 'lm-studio', can: blind }, { messages: [ask(PICTURE)] }, 400, 'does not support images'],
    [{ kind: 'llama-server', can: blind }, { messages: [ask(PICTURE)] }, 500, 'image input is not supported'],
    [{ kind: 'llama-server', can: blind }, { messages: [ask('Hi')], tools: [LOOK] }, 500, '--jinja'],
    [{ kind: 'llama-server' }, { messages: [ask('Hi'), ask('Hello?')] }, 400, 'roles must alternate'],
    [{ kind: 'llama-server', loading: true }, { messages: [ask('Hi')] }, 503, 'Loading model'],
    [
      { kind: 'ollama', can: blind },
      { messages: [ask('Hi')], reasoning_effort: 'low' },
      400,
      'support thinking',
    ],
    [
      { kind: 'ollama', can: ['embedding'] },
      { messages: [ask('Hi')] },
      400,
      String.raw`\"small\" does not support chat`,
    ],
    [
      { kind: 'llama-server' },
      { messages: [ask('Hi'), { role: 'assistant', content: '', tool_calls: [CALL] }, ask('And?')] },
      400,
      'did not have response messages: abcdefgh1',
    ],
  ]
  for (const [traits, body, status, words] of cases) {
    const reply = await send(traits, body)
    expect(reply.status, reply.text).toBe(status)
    expect(reply.text).toContain(words)
    expect(reply.model.refused).toHaveLength(1)
  }
  const tools = Array.from({ length: 146 }, (_, at) => ({ function: { name: `t${at}` } }))
  const routed = { model: 'fake/paid', messages: [ask('Hi')], tools }
  const reply = await send({ kind: 'router' }, routed, '/router/v1/chat/completions')
  expect(reply.text).toContain('maximum length 128, but got an array with length 146')
})

test('a server remembers what it read last, and an Ollama forgets what does not fit', async () => {
  const model = (await startModelServer()).behaveLike({ kind: 'ollama', slots: 1 })
  const chat = async (messages: object[], more?: object) => {
    const body = JSON.stringify({ model: 'small', messages, ...more })
    const reply = await fetch(`${model.origin}/api/chat`, { method: 'POST', body })
    return {
      status: reply.status,
      lines: (await reply.text())
        .trim()
        .split('\n')
        .map((line) => JSON.parse(line)),
    }
  }
  const prompt = { role: 'system', content: 'Be kind. '.repeat(300) }
  const answer = (await chat([prompt, ask('Hi')])).lines.map(({ message }) => message.content).join('')
  await chat([prompt, ask('Hi'), { role: 'assistant', content: answer }, ask('And you?')])
  await chat([ask('A title, please.')])
  await chat([prompt, ask('Hi'), { role: 'assistant', content: answer }, ask('And you?')])
  const [first, second, , last] = model.readings
  expect(first.anew).toBe(first.tokens)
  expect(second.anew).toBeLessThan(20)
  expect(last.anew).toBeGreaterThan(500)

  const long = [prompt, LONG, { role: 'assistant', content: 'I see.' }, ask('And now?')]
  expect((await chat(long)).lines.at(-1)).toMatchObject({ done_reason: 'stop', done: true })
  expect(model.readings.at(-1)).toMatchObject({ lost: 1 })
  const refused = await chat(long, { truncate: false })
  expect(refused).toMatchObject({
    status: 400,
    lines: [{ error: 'the input length exceeds the context length' }],
  })
  expect((await chat(long, { truncate: false, options: { num_ctx: 131_072 } })).status).toBe(200)

  model.reply({ text: 'on and on ', endless: true })
  const cut = await chat([ask('Hi')], { shift: false, options: { num_ctx: 200 } })
  expect(cut.lines.at(-1)).toMatchObject({ done_reason: 'length' })
  expect(cut.lines.at(-1).eval_count).toBeLessThan(200)
})

test('what it lists is what it is', async () => {
  const get = async (traits: Traits, path: string) => {
    const model = (await startModelServer()).behaveLike(traits)
    const reply = await fetch(model.origin + path)
    await model.close()
    return reply.json()
  }
  const models = { small: { window: 2048, can: ['completion' as const] } }
  expect(await get({ kind: 'ollama', models }, '/api/tags')).toMatchObject({
    models: [{ name: 'small', capabilities: ['completion'] }],
  })
  expect(await get({ kind: 'ollama', models }, '/v1/models')).toEqual({
    object: 'list',
    data: [{ id: 'small', object: 'model' }],
  })
  expect(await get({ kind: 'llama-server', models }, '/v1/models')).toMatchObject({
    data: [{ meta: { n_ctx: 2048 } }],
  })
  expect(await get({ kind: 'vllm', models }, '/v1/models')).toMatchObject({ data: [{ max_model_len: 2048 }] })
  expect(await get({ kind: 'lm-studio', models }, '/api/v1/models')).toMatchObject({
    models: [{ key: 'small', loaded_instances: [{ config: { context_length: 2048 } }] }],
  })
  expect(await get({ kind: 'lm-studio' }, '/api/tags')).toHaveProperty('error')
})

test('with one slot the next request waits, and beyond its limit the router names the time to come back', async () => {
  const model = (await startModelServer())
    .behaveLike('lm-studio')
    .behaveLike({ kind: 'router', limit: { requests: 1, every: DAY } })
  const first = Promise.withResolvers<void>()
  model.reply({ text: 'One', wait: first.promise }, 'Two')
  const say = (url: string) =>
    fetch(`${url}/chat/completions`, {
      method: 'POST',
      body: JSON.stringify({ model: 'small:free', messages: [ask('Hi')] }),
    })
  const both = Promise.all([say(model.url), say(model.url)])
  await expect.poll(() => model.calls.length).toBe(2)
  expect(model.readings).toHaveLength(1)
  first.resolve()
  for (const { status } of await both) expect(status).toBe(200)
  expect(model.readings).toHaveLength(2)

  expect((await say(model.routerUrl)).status).toBe(200)
  const refused = await say(model.routerUrl)
  expect(refused.status).toBe(429)
  const { error } = await refused.json()
  expect(Number(error.metadata.headers['X-RateLimit-Reset'])).toBeGreaterThan(Date.now())
  await model.close()
})
