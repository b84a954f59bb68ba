import { utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writeIndexInSlices } from '../../../core/store/index-file.ts'
import { Store } from '../../../core/store/store.ts'
import { watchEventLoop, worked } from '../../work.ts'
import { dataFolder } from './folder.ts'

const CHATS = 10_000
const HOUR_AGO = Date.now() / 1000 - 3600

function folderOfChats(): string {
  const dir = new Store(dataFolder()).dir
  for (let number = 0; number < CHATS; number++) {
    const id = `c_${number}`
    const file = join(dir, 'chats', `${id}.json`)
    const message = { id: 'm', role: 'user', text: 'x'.repeat(200) }
    const model = { provider: 'openrouter', id: 'a/b' }
    writeFileSync(file, JSON.stringify({ id, title: id, model, updatedAt: number, messages: [message] }))
    utimesSync(file, HOUR_AGO, HOUR_AGO)
  }
  new Store(dir).flushAll()
  return dir
}

test('ten thousand chats open quickly, and saving one among them holds nobody up', async () => {
  const dir = folderOfChats()
  // Nobody changed this file since the index was written: it need not be read.
  const unread = join(dir, 'chats', 'c_3.json')
  writeFileSync(unread, JSON.stringify({ id: 'c_3', title: 'Read' }))
  utimesSync(unread, HOUR_AGO, HOUR_AGO)
  const started = worked()
  const store = new Store(dir)
  expect(worked() - started).toBeLessThan(3000)
  expect(store.index.size).toBe(CHATS)
  expect(store.index.get('c_3')?.title).toBe('c_3')

  const longestHold = watchEventLoop()
  store.saveChat(store.getChat('c_7')!, true)
  await writeIndexInSlices(store)
  expect(longestHold()).toBeLessThan(40)
  expect(new Store(dir).listChats()[0].id).toBe('c_7')
})
