import { expect, test } from 'vitest'
import { Gate } from '../../../core/models/gate.ts'

/** Runs that end when the test says so. */
function runner(gate: Gate) {
  const started: number[] = []
  const ends: (() => void)[] = []
  const run = (number: number, signal?: AbortSignal) =>
    gate.run(() => {
      started.push(number)
      return new Promise<void>((end) => {
        ends[number] = end
      })
    }, signal)
  const settle = () => new Promise((resolve) => setTimeout(resolve, 1))
  return { started, ends, run, settle }
}

test('requests start in the order in which they came, under a cap that may change', async () => {
  let cap = 2
  const gate = new Gate(() => cap, { recheckMs: 5 })
  const { started, ends, run, settle } = runner(gate)
  const stop = new AbortController()
  run(0)
  run(1)
  run(2)
  const stopped = run(3, stop.signal)
  run(4)
  run(5)
  expect(started).toEqual([0, 1])

  stop.abort()
  await expect(stopped).rejects.toThrow('aborted')
  expect(gate).toMatchObject({ active: 2, queue: { length: 3 } })
  ends[1]()
  await settle()
  expect(started).toEqual([0, 1, 2])

  cap = 1
  ends[0]()
  await settle()
  expect(started).toEqual([0, 1, 2])
  cap = 0
  await expect.poll(() => started).toEqual([0, 1, 2, 4, 5])
})

test('from 32 requests on, new ones wait while memory runs short', async () => {
  let heap = 0.9
  const gate = new Gate(() => 0, { heapUse: () => heap, recheckMs: 5 })
  const { started, run } = runner(gate)
  for (let number = 0; number < 34; number++) run(number)
  expect(started).toHaveLength(32)
  await expect.poll(() => gate.heldForMemory).toBeGreaterThan(4)
  expect(started).toHaveLength(32)
  heap = 0.7
  await expect.poll(() => started).toHaveLength(34)
})
