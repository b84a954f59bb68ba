import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { claimInstance } from '../../shell/instance.ts'

test('a second start hands its arguments over, however long the path of the data folder is', async () => {
  const dir = await mkdtemp(join(tmpdir(), 'brennic-instance-'))
  onTestFinished(() => rm(dir, { recursive: true, force: true }))
  const dataDir = join(dir, 'a folder with quite a long name '.repeat(6))
  const heard = vi.fn()
  expect(await claimInstance(dataDir, [], heard)).toBe(true)
  expect(await claimInstance(dataDir, ['--chat', 'c_1'], () => {})).toBe(false)
  await vi.waitFor(() => expect(heard).toHaveBeenCalledWith(['--chat', 'c_1']))
})
