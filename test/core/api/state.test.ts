import { expect, test } from 'vitest'
import type { ModelRef } from '../../../common/models/models.ts'
import type { StatePayload } from '../../../common/state.ts'
import { Store } from '../../../core/store/store.ts'
import { startProcess } from '../../core-process.ts'
import { start } from '../../start.ts'
import { dataFolder } from '../store/folder.ts'

const model: ModelRef = { provider: 'openrouter', id: 'a/b' }
const CHATS = 1000

function folderOfChats(): string {
  const store = new Store(dataFolder())
  for (let number = 0; number < CHATS; number++) {
    const chat = store.createChat(model)
    chat.title = `Chat ${number}`
    chat.messages.push({ id: 'm', role: 'user', text: 'x'.repeat(200), attachments: [], createdAt: 1 })
  }
  store.close()
  return store.dir
}

test('the state with a thousand chats costs the core a few milliseconds', async () => {
  await using core = await startProcess(folderOfChats())
  const ask = async (times: number) => {
    const before = await core.load()
    for (let time = 0; time < times; time++) {
      expect((await core.get('/api/state')).chats).toHaveLength(CHATS)
    }
    return ((await core.load()).cpuMs - before.cpuMs) / times
  }
  await ask(20)
  // The state takes three milliseconds; reading the chats would take a hundred.
  expect(await ask(30)).toBeLessThan(30)
})

test('the small windows, which wait hidden, get only the chats that Quick Ask offers', async () => {
  await using bench = await start()
  const { chatId } = await bench.post('/api/quickask/ask', { text: 'Long ago' })
  await bench.event('msg.done')
  for (let number = 0; number < 60; number++) await bench.post('/api/chats')
  await bench.post('/api/agents', { task: 'Count the boats' })
  const { recentChats } = await bench.get('/api/quickask')
  const idsOf = (chats: { id: string }[]) => chats.map(({ id }) => id).sort()
  const state: StatePayload = await bench.get('/api/state?side')
  expect(idsOf(state.chats)).toEqual(idsOf(recentChats))
  expect(idsOf(state.chats)).toContain(chatId)
  expect(state).toMatchObject({
    agents: [],
    usage: { chats: {}, days: {}, total: { requests: expect.any(Number) } },
  })
})

test('the state is one moment, whatever changes meanwhile', async () => {
  await using bench = await start()
  const { store } = bench.app
  // At any moment there is one chat, and the split view shows it.
  let last = ''
  const change = () => {
    const { id } = store.createChat(model)
    store.deleteChat(last)
    store.saveSettings({ split: { chatIds: [id], ratio: 0.5, focused: 0 } })
    last = id
  }
  change()
  const changes = setInterval(change)
  const seen = new Set<string>()
  for (let time = 0; time < 30; time++) {
    const { chats, settings }: StatePayload = await bench.get('/api/state')
    expect(chats.map(({ id }) => id)).toEqual(settings.split.chatIds)
    seen.add(chats[0].id)
  }
  clearInterval(changes)
  expect(seen.size).toBeGreaterThan(5)
})
