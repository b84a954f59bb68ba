import { expect, test, vi } from 'vitest'
import { start } from '../../start.ts'
import { openPage, Storage } from '../page.ts'

const read = (storage: Storage) => JSON.parse(storage.getItem('brennic-drafts') ?? '{}')
const write = (storage: Storage, drafts: object) => storage.setItem('brennic-drafts', JSON.stringify(drafts))

test('every chat keeps its own text over a reload; a private one leaves none', async () => {
  await using bench = await start()
  const storage = new Storage()
  write(storage, { elsewhere: 'typed before' })
  const [a, b] = [await bench.post('/api/chats'), await bench.post('/api/chats')]
  const kept = { elsewhere: 'typed there', new: 'for nobody yet', [a.id]: 'for a', [b.id]: 'for b' }
  {
    using page = await openPage(bench, { storage })
    const { setDraft, openChat, newPrivateChat, newChat } = page.state
    setDraft('for nobody')
    await openChat(a.id)
    expect(page.state.draft).toBe('')
    setDraft('for a')
    await openChat(b.id, 'right')
    setDraft(b.id, 'for b')
    // Another window writes meanwhile.
    write(storage, { ...read(storage), elsewhere: 'typed there' })
    await newPrivateChat()
    setDraft('for no eyes')
    await openChat(a.id)
    expect(page.state.draft).toBe('for a')
    await newChat()
    expect(page.state.draft).toBe('for nobody')
    // This draft is saved when the page is left, and with it everything before.
    setDraft('for nobody yet')
  }
  expect(read(storage)).toEqual(kept)

  using page = await openPage(bench, { storage })
  expect(page.state.drafts).toEqual(kept)
  expect(page.state.draft).toBe('for a')
  page.state.setDraft(a.id, '')
  await bench.delete(`/api/chats/${b.id}`)
  await page.until(({ drafts }) => !drafts[b.id])
  const left = { elsewhere: 'typed there', new: 'for nobody yet' }
  await vi.waitFor(() => expect(read(storage)).toEqual(left))
})

test('the files of a message wait beside its text, but for private ones and those that never arrived', async () => {
  await using bench = await start()
  const storage = new Storage()
  const { id } = await bench.post('/api/chats')
  const file = (id?: string) => ({ id: id!, name: `${id}.pdf`, size: 9, kind: 'pdf' })
  {
    using page = await openPage(bench, { storage })
    const { holdAttachments, openChat, newPrivateChat, newChat } = page.state
    await newChat()
    holdAttachments(null, [file('a')])
    // The message is begun: its chat is made, and takes along what was attached.
    await page.state.ensureChat()
    holdAttachments(page.state.chatId, [file('b'), file()])
    await openChat(id)
    holdAttachments(id, [file('sent')])
    page.state.clearAttachments(id)
    await newPrivateChat()
    holdAttachments(page.state.chatId, [file('secret')])
  }
  using page = await openPage(bench, { storage })
  const waiting = Object.values(page.state.composerFiles).map((files) => files.map((file) => file.id))
  expect(waiting).toEqual([['a', 'b']])
  expect(storage.getItem('brennic-draft-files')).not.toContain('secret')
})
