import { expect, test } from 'vitest'
import { start } from '../../start.ts'
import { openPage, Storage } from '../page.ts'

const stored = (storage: Storage) => JSON.parse(storage.getItem('brennic-drafts') ?? '{}')

test('every chat keeps its own text over a reload; a private one leaves none', async () => {
  await using bench = await start()
  const storage = new Storage()
  storage.setItem('brennic-drafts', JSON.stringify({ elsewhere: 'typed before' }))
  const [a, b] = [await bench.post('/api/chats'), await bench.post('/api/chats')]
  {
    using page = await openPage(bench, { storage })
    const { setDraft, openChat, newPrivateChat, newChat } = page.state
    setDraft('for nobody yet')
    await openChat(a.id)
    expect(page.state.draft).toBe('')
    setDraft('for a')
    await openChat(b.id, 'right')
    setDraft(b.id, 'for b')
    // Another window writes meanwhile.
    storage.setItem('brennic-drafts', JSON.stringify({ elsewhere: 'typed there' }))
    await newPrivateChat()
    setDraft('for no eyes')
    await openChat(a.id)
    expect(page.state.draft).toBe('for a')
    await newChat()
    expect(page.state.draft).toBe('for nobody yet')
    await new Promise((go) => setTimeout(go, 350))
  }
  const kept = { elsewhere: 'typed there', new: 'for nobody yet', [a.id]: 'for a', [b.id]: 'for b' }
  expect(stored(storage)).toEqual(kept)

  using page = await openPage(bench, { storage })
  expect(page.state.drafts).toEqual(kept)
  expect(page.state.draft).toBe('for a')
  page.state.setDraft(a.id, '')
  await bench.delete(`/api/chats/${b.id}`)
  await page.until(({ drafts }) => !drafts[b.id])
  await new Promise((go) => setTimeout(go, 350))
  expect(stored(storage)).toEqual({ elsewhere: 'typed there', new: 'for nobody yet' })
})
