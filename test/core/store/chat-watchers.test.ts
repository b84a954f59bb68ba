import { expect, test } from 'vitest'
import { expectReport } from '../../log.ts'
import { start } from '../../start.ts'

test('a feature hears how each chat goes, whichever way, also beside one that fails', async () => {
  expectReport(/left behind/)
  await using bench = await start()
  const heard: unknown[] = []
  bench.app.store.watchChats({ deleted: () => Promise.reject(new Error('No')) })
  bench.app.store.watchChats({
    deleted: (id, wasPrivate) => heard.push([id, wasPrivate ? 'ended' : 'deleted']),
    saved: ({ id }) => heard.push([id, 'saved']),
  })
  const { id: ended } = await bench.post('/api/chats', { private: true })
  const { id: kept } = await bench.post('/api/chats', { private: true })
  await bench.delete(`/api/chats/${ended}`)
  await bench.post(`/api/chats/${kept}/save`)
  await bench.app.store.saveWithUploads(bench.app.store.getChat(kept)!)
  await bench.post('/api/chats/bulk', { ids: [kept, ended], action: 'delete' })
  expect(heard).toEqual([
    [ended, 'ended'],
    [kept, 'saved'],
    [kept, 'deleted'],
  ])
})
