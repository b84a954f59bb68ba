import { expect, test } from 'vitest'
import type { ModelRef } from '../../../common/models/models.ts'
import { Window } from '../../../core/models/window.ts'
import type { Traits } from '../../fakes/strict-server.ts'
import { modelApp } from './model-app.ts'

const SMALL: ModelRef = { provider: 'local', id: 'small', server: 'near' }

test('a refusal counts until the server lists another window', () => {
  const window = new Window(32_768)
  window.learn({ size: 8192, estimate: 20_000, tokens: 30_000 })
  expect(window.follow(32_768)).toMatchObject({ size: 8192, scale: 1.5 })
  expect(window.follow(16_384).size).toBe(16_384)
  // Too many tokens are refused, too few only cost a little: so the window learns the one at once, the other
  // step by step.
  window.learn({ estimate: 2000, tokens: 2000 })
  expect(window.scale).toBeCloseTo(1.375)
  window.learn({ estimate: 20, tokens: 200 })
  window.learn({ estimate: 20_000, tokens: 200 })
  expect(window.scale).toBeCloseTo(1.375)
})

test.each<Traits>([
  { kind: 'llama-server', speed: 250, slots: 1, models: { small: {} } },
  { kind: 'ollama', speed: 250, slots: 1, models: { small: {} } },
])('answers of $kind tell what a token is there, and how quickly it reads', async (traits) => {
  await using it = await modelApp()
  it.model.behaveLike(traits)
  const { models } = it.app
  const ask = async (content: string) =>
    models.complete({ ref: SMALL, messages: [{ role: 'user', content }] })
  await ask('Hi')
  await ask('Слова, слова, слова и снова слова. '.repeat(100))
  const window = models.window(await models.info(SMALL))
  const [, { tokens }] = it.model.readings
  expect(window.speed).toBeGreaterThan(240)
  expect(window.speed).toBeLessThan(270)
  expect(window.count('Слова, слова, слова и снова слова. '.repeat(100))).toBeGreaterThan(tokens * 0.95)
})

test('a server that counts the answer too takes a short question', async () => {
  await using it = await modelApp()
  it.model.behaveLike({ kind: 'vllm', window: 8192, models: { small: {} } })
  const { content } = await it.app.models.complete({
    ref: SMALL,
    messages: [{ role: 'user', content: 'Hi' }],
  })
  expect(content).not.toBe('')
})

test('an answer may be as long as the window has room, also where the server counts both', async () => {
  await using it = await modelApp()
  const window = 65_536
  it.model.behaveLike({ kind: 'vllm', window, models: { small: {} } })
  const content = 'Tell me everything about whales. '.repeat(100)
  await it.app.models.complete({ ref: SMALL, messages: [{ role: 'user', content }] })
  expect(it.model.calls[0].body.max_tokens).toBeGreaterThan(0.9 * window)
  expect(it.model.refused).toEqual([])
})
