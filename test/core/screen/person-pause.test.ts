import { expect, onTestFinished, test, vi } from 'vitest'
import type { Bridge } from '../../../core/bridge.ts'
import { personPauses } from '../../../core/screen/input/person-pause.ts'
import type { Screen } from '../../../core/screen/screen.ts'

test.each<[string, Partial<Bridge>, boolean]>([
  ['types on', { idleSeconds: async () => 0.2, pointer: async () => ({ x: 5, y: 5 }) }, false],
  [
    'has a mouse that trembles',
    { idleSeconds: async () => 0.1, pointer: async () => ({ x: Date.now(), y: 5 }) },
    true,
  ],
  ['is not known to type or to rest', { idleSeconds: async () => undefined }, true],
])('whether a model may type while the person %s', async (_, bridge, may) => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const screen = { app: { bridge }, lastInput: 0 } as unknown as Screen
  const answer = personPauses(screen, new AbortController().signal)
  await vi.advanceTimersByTimeAsync(20_000)
  expect(await answer).toBe(may)
})
