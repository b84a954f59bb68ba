import { utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { writeIndexInSlices } from '../../../core/store/index-file.ts'
import { Store } from '../../../core/store/store.ts'
import { dataFolder } from './folder.ts'

const CHATS = 10_000

/** Milliseconds that this thread has worked; a busy machine adds nothing. */
function worked(): number {
  const { user, system } = process.threadCpuUsage()
  return (user + system) / 1000
}

function folderOfChats(): string {
  const dir = new Store(dataFolder()).dir
  const hourAgo = Date.now() / 1000 - 3600
  for (let number = 0; number < CHATS; number++) {
    const id = `c_${number}`
    const file = join(dir, 'chats', `${id}.json`)
    const message = { id: 'm', role: 'user', text: 'x'.repeat(200) }
    const model = { provider: 'openrouter', id: 'a/b' }
    writeFileSync(file, JSON.stringify({ id, title: id, model, updatedAt: number, messages: [message] }))
    utimesSync(file, hourAgo, hourAgo)
  }
  new Store(dir).flushAll()
  return dir
}

test('ten thousand chats open quickly, and saving one among them holds nobody up', async () => {
  const dir = folderOfChats()
  const started = worked()
  const store = new Store(dir)
  expect(worked() - started).toBeLessThan(900)
  expect(store.index.size).toBe(CHATS)

  let longest = 0
  let last = worked()
  const look = () => {
    const now = worked()
    longest = Math.max(longest, now - last)
    last = now
  }
  store.saveChat(store.getChat('c_7')!, true)
  look()
  let written = false
  const writing = writeIndexInSlices(store).then(() => {
    written = true
  })
  while (!written) {
    look()
    await nextTurn()
  }
  await writing
  expect(longest).toBeLessThan(40)
  expect(new Store(dir).listChats()[0].id).toBe('c_7')
})
