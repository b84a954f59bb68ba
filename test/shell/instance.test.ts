import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, test, vi } from 'vitest'
import { isCliArgv } from '../../shell/cli/modes.ts'
import { claimInstance, releaseInstance } from '../../shell/instance.ts'
import { ROOT } from '../../shell/launch.ts'
import { freshFolder } from '../start.ts'

test('a second start hands its arguments over, whatever its environment and however long the path is', async () => {
  const dir = await freshFolder()
  const dataDir = join(dir, 'a folder with quite a long name '.repeat(6))
  const heard = vi.fn(() => true)
  vi.stubEnv('XDG_RUNTIME_DIR', dir)
  expect(await claimInstance(dataDir, [], heard)).toBe(true)
  vi.stubEnv('XDG_RUNTIME_DIR', undefined)
  expect(await claimInstance(dataDir, ['--chat', 'c_1'], () => true)).toBe(false)
  await vi.waitFor(() => expect(heard).toHaveBeenCalledWith(['--chat', 'c_1']))
})

test('a set-up learns whether a copy runs, and opens nothing there', async () => {
  const dir = await freshFolder()
  const env = { ...process.env, BRENNIC_DATA_DIR: dir }
  const ask = async () =>
    (await once(spawn(process.execPath, [join(ROOT, 'scripts', 'running.ts')], { env }), 'exit'))[0]
  expect(await ask()).toBe(1)
  const heard = vi.fn((_args: string[]) => true)
  expect(await claimInstance(dir, [], heard)).toBe(true)
  expect(await ask()).toBe(0)
  expect(heard.mock.calls.map(([args]) => isCliArgv(args))).toEqual([true])
})

test('only a lock that is held means that the program runs already', async () => {
  const [damaged, unusable] = [await freshFolder(), await freshFolder()]
  writeFileSync(join(damaged, 'instance.lock'), 'rubbish '.repeat(100))
  expect(await claimInstance(damaged, [], () => true)).toBe(true)
  expect(await claimInstance(damaged, [], () => true)).toBe(false)
  mkdirSync(join(unusable, 'instance.lock'))
  await expect(claimInstance(unusable, [], () => true)).rejects.toThrow()
})

test('a start during a quit waits until the running copy has ended, however long that takes', async () => {
  const dir = await freshFolder()
  const ending = vi.fn(() => false)
  expect(await claimInstance(dir, [], ending)).toBe(true)
  const next = claimInstance(dir, [], () => true)
  // It asks again only when it was told of the quit.
  await vi.waitFor(() => expect(ending.mock.calls.length).toBeGreaterThan(2))
  releaseInstance()
  expect(await next).toBe(true)
})

test('a copy that ends over the question leaves its place to the start that asked', async () => {
  const dir = await freshFolder()
  const door = join(dir, 'door')
  const lock = new DatabaseSync(join(dir, 'instance.lock'))
  lock.exec('BEGIN EXCLUSIVE')
  const ending = createServer((visitor) => {
    visitor.end()
    // A busy PC takes its time.
    setTimeout(() => lock.close(), 300)
  }).listen(door)
  await once(ending, 'listening')
  writeFileSync(join(dir, 'instance.door'), door)
  expect(await claimInstance(dir, [], () => true)).toBe(true)
  ending.close()
})
