import { expect, test } from 'vitest'
import { toModelRef } from '../../common/models/model-ref.ts'

test('models by their written names', () => {
  const fallback = { provider: 'local', id: 'mine', server: 'near' } as const
  for (const [text, provider, id] of [
    [' local:qwen3:8b ', 'local', 'qwen3:8b'],
    ['hermes:', 'hermes', 'hermes-agent'],
    ['openrouter:a/b', 'openrouter', 'a/b'],
    ['a/b:free', 'openrouter', 'a/b:free'],
  ])
    expect(toModelRef(text, fallback)).toEqual({ provider, id })
  expect(toModelRef('', fallback)).toEqual(fallback)
  expect(toModelRef(fallback, { provider: 'hermes', id: 'x' })).toBe(fallback)
})
