import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { Chat } from '../../../common/chats/chats.ts'
import { messageText } from '../../../common/chats/message-text.ts'
import { start } from '../../start.ts'
import { openPage } from '../page.ts'

/** A promise and what settles it. */
const later = () => Promise.withResolvers<void>()

test('the newest wish wins over a late reply', async () => {
  await using bench = await start()
  using page = await openPage(bench)
  const [slow, quick] = [await bench.post('/api/chats'), await bench.post('/api/chats')]
  const { openChat, newChat } = page.state
  for (const [next, expected] of [
    [() => openChat(quick.id), quick.id],
    [newChat, null],
  ] as const) {
    const reply = later()
    page.delays[`/api/chats/${slow.id}`] = reply.promise
    const opening = openChat(slow.id)
    await next()
    reply.resolve()
    await opening
    expect(page.state.chatId).toBe(expected)
  }
})

test('a private chat ends when another one has opened, and not before', async () => {
  await using bench = await start()
  using page = await openPage(bench)
  const { id } = await bench.post('/api/chats')
  const { newPrivateChat, openChat, savePrivateChat } = page.state
  const secret = await newPrivateChat()
  await expect(openChat('c_missing')).rejects.toThrow('That chat was deleted.')
  expect(page.state.chatId).toBe(secret)
  expect(page.state.chats.map((chat) => chat.id)).toEqual([id])

  await openChat(id)
  await expect(bench.get(`/api/chats/${secret}`)).rejects.toThrow('Not found')

  const kept = await newPrivateChat()
  await page.state.send('Keep this')
  await page.until(({ busy }) => busy[kept] === false)
  expect(await page.state.forkChat()).toBeNull()
  expect(page.state.chatId).toBe(kept)
  // Whoever goes on at once does not undo the save.
  await Promise.all([savePrivateChat(), openChat(id)])
  expect((await bench.get(`/api/chats/${kept}`)).private).toBeFalsy()
  expect(page.state.chats).toHaveLength(2)
})

test('a model picked while no chat is open stays for new chats; one picked in a chat is for that chat', async () => {
  await using bench = await start()
  const [large, small] = ['large', 'small'].map((id) => ({ provider: 'local', id, server: 'fake' }) as const)
  {
    using page = await openPage(bench)
    await page.state.setModel(small)
    await page.state.setModel(large)
    const id = await page.state.ensureChat()
    await page.state.setModel(small)
    expect(page.state.currentModel(id)).toEqual(small)
  }
  using page = await openPage(bench)
  await page.state.newChat()
  expect(page.state.currentModel()).toEqual(large)
})

test('a chat whose file is gone leaves the list when it is opened', async () => {
  await using bench = await start()
  const { id } = await bench.post('/api/chats')
  using page = await openPage(bench)
  bench.app.store.chatCache.delete(id)
  rmSync(join(bench.dir, 'chats', `${id}.json`))
  await expect(page.state.openChat(id)).rejects.toThrow('That chat was deleted.')
  expect(page.state.chats).toEqual([])
})

test('new chats take the focused pane; "New chat" leaves the panes until its first message', async () => {
  await using bench = await start()
  using page = await openPage(bench)
  const [a, b] = [await bench.post('/api/chats'), await bench.post('/api/chats')]
  const { openChat, newChat, send, newChatWithText, swapPanes, closePane } = page.state
  await openChat(a.id)
  await openChat(b.id, 'right')
  await newChat()
  expect(page.state).toMatchObject({ chatId: null, chat: null, split: { chatIds: [a.id, b.id], focused: 1 } })

  page.state.setDraft('Hello')
  const [first, second] = await Promise.all([send('Hello'), send('Again')])
  expect(second).toBe(first)
  expect(page.state).toMatchObject({
    chatId: first,
    draft: 'Hello',
    split: { chatIds: [a.id, first], focused: 1 },
  })
  expect(Object.keys(page.state.paneChats)).toEqual([a.id, first])

  const quoting = await newChatWithText('> quoted')
  expect(page.state).toMatchObject({ externalDraft: '> quoted', externalDraftNonce: 1, draft: '' })
  swapPanes()
  expect(page.state).toMatchObject({ chatId: a.id, split: { chatIds: [quoting, a.id], focused: 1 } })
  closePane(a.id)
  expect(page.state.chat?.id).toBe(quoting)
  await page.until(({ settings }) => settings?.split.chatIds.join() === quoting)
})

test('whoever starts another new chat while the first is still being made has two chats', async () => {
  await using bench = await start()
  using page = await openPage(bench)
  const { newChat, send, setComposerOptions, setDraft } = page.state
  const reply = later()
  page.delays['/api/chats'] = reply.promise
  setComposerOptions(null, { toolsOn: false })
  const first = send('Plan the party')
  await newChat()
  setDraft('and the bill')
  const second = send('Write to the landlord')
  reply.resolve()
  expect(await second).not.toBe(await first)
  expect(page.state).toMatchObject({ chatId: await second, draft: 'and the bill' })
  expect(page.state.composerOptions).toEqual({ [await first]: { toolsOn: false } })
})

test('the split view comes back over a new chat, ends no private one, and outlives a deleted pane', async () => {
  await using bench = await start()
  using page = await openPage(bench)
  const [a, b] = [await bench.post('/api/chats'), await bench.post('/api/chats')]
  const { id: old } = await bench.post('/api/chats')
  await bench.patch(`/api/chats/${old}`, { archived: true })
  const { openChat, newChat, newPrivateChat, toggleSplit, splitWith, closePane } = page.state
  await page.until(({ chats }) => chats.length === 3 && chats.some(({ archived }) => archived))
  await toggleSplit()
  expect(page.state.split.chatIds.toSorted()).toEqual([a.id, b.id].toSorted())
  closePane(1)
  await openChat(a.id)
  await splitWith(b.id)
  await newChat()
  await toggleSplit()
  expect(page.state).toMatchObject({ chatId: b.id, split: { chatIds: [a.id, b.id] } })

  const secret = await newPrivateChat()
  for (const ask of [toggleSplit, () => splitWith(a.id)]) await expect(ask()).rejects.toThrow('stands alone')
  expect(page.state.chatId).toBe(secret)
  expect(await bench.get(`/api/chats/${secret}`)).toMatchObject({ private: true })

  await openChat(b.id)
  await bench.delete(`/api/chats/${b.id}`)
  await page.until(({ chatId, chat }) => chatId === a.id && chat?.id === a.id)
  expect(page.state).toMatchObject({ split: { chatIds: [a.id], focused: 0 } })
})

test('both panes get a message for all, each with its own model', async () => {
  await using bench = await start()
  using page = await openPage(bench)
  const models = ['fake/small-free', 'stealth/crouton-alpha'].map((id) => ({
    provider: 'openrouter' as const,
    id,
  }))
  const ids: string[] = []
  for (const model of models) ids.push((await bench.post('/api/chats', { model })).id)
  await page.state.openChat(ids[0])
  await page.state.splitWith()
  await page.state.sendToAllMessages('To both')
  await page.until(({ paneChats }) => ids.every((id) => messageText(paneChats[id].messages[1])))
  expect(ids.map((id) => (page.state.paneChats[id].messages[1] as { model: unknown }).model)).toEqual(models)
})

test('a queued message moves to the end when its turn comes', async () => {
  await using bench = await start()
  using page = await openPage(bench)
  const { promise, resolve } = later()
  bench.model.reply({ text: 'First.', wait: promise }, 'Second.')
  const id = await page.state.send('First question')
  await page.state.send('Second question')
  resolve()
  await page.until(({ chat, busy }) => chat?.messages.length === 4 && !busy[id])
  const chat: Chat = await bench.get(`/api/chats/${id}`)
  expect(page.state.chat?.messages).toEqual(chat.messages)
})

test('marks on messages reach the shown chat and the lists', async () => {
  await using bench = await start()
  using page = await openPage(bench)
  const { send, toggleBookmark, addHighlight, setFeedback, exportBookmarks, forkChat, bulkChats } = page.state
  const id = await send('Question')
  await page.until(({ chat, busy }) => chat?.messages.length === 2 && !busy[id])
  const answer = () => page.state.chat!.messages[1]
  const msgId = answer().id
  await toggleBookmark(id, msgId)
  await addHighlight(id, msgId, 'said')
  await setFeedback(id, msgId, 'up')
  expect(answer()).toMatchObject({ bookmark: { highlights: [{ text: 'said' }] }, feedback: { rating: 'up' } })
  await page.until(({ bookmarks }) => bookmarks[0]?.bookmark.highlights.length)
  expect(await exportBookmarks()).toContain('Highlights: "said"')
  expect(await toggleBookmark(id, msgId)).toBeNull()
  expect('bookmark' in answer()).toBe(false)

  const branch = await forkChat()
  expect(page.state).toMatchObject({ chatId: branch!.id, ui: { toast: { kind: 'ok' } } })
  await bulkChats([branch!.id], 'delete')
  expect(page.state).toMatchObject({ chatId: null, chat: null, split: { chatIds: [] } })

  await page.state.openChat(id)
  bench.model.reply({ text: 'And then', ends: 'stalled' })
  await send('More')
  expect(await forkChat()).toBeNull()
  expect(page.state).toMatchObject({
    chatId: id,
    ui: { toast: { text: 'Stop the current answer first.', kind: 'bad' } },
  })
  await bench.post(`/api/chats/${id}/stop`)
})

test('an answer that gave way to half a one unseen is offered when its chat is opened', async () => {
  await using bench = await start()
  const { id } = await bench.post('/api/chats')
  const { id: msgId } = await bench.ask(id, 'One')
  const { messages }: Chat = await bench.get(`/api/chats/${id}`)
  bench.model.reply({ text: 'Half', ends: 'broken' })
  await bench.post(`/api/chats/${id}/regenerate`, { msgId })
  await bench.event('chat.replaced')

  using page = await openPage(bench)
  await page.state.openChat(id)
  const { toast } = page.state.ui
  expect(toast).toMatchObject({ text: 'What was there before has been replaced.', action: { label: 'Undo' } })
  await toast!.action!.run()
  await page.until(({ chat }) => chat?.messages[1].id === msgId)
  expect((await bench.get(`/api/chats/${id}`)).messages).toEqual(messages)
})

test('a toast stays its full time, also when it follows another, and "Undo" is for the last thing', async () => {
  using page = await openPage({ url: '', token: 't' }, { idle: true })
  vi.useFakeTimers()
  const shown = () => page.state.ui.toast?.text
  page.state.toast('One')
  vi.advanceTimersByTime(2000)
  page.state.toast('Two')
  vi.advanceTimersByTime(4500)
  expect(shown()).toBe('Two')
  vi.advanceTimersByTime(200)
  expect(shown()).toBeUndefined()

  page.state.toast('Deleted', 'info', { action: { label: 'Undo', run() {} } })
  page.state.toast('Three', 'info', { action: { label: 'Show', run() {} } })
  vi.advanceTimersByTime(8000)
  expect(page.state.ui.toast).toMatchObject({ text: 'Deleted', action: { label: 'Undo' } })
  vi.advanceTimersByTime(8000)
  expect(shown()).toBeUndefined()

  const undone: string[] = []
  const remove = (name: string, time?: number) =>
    page.state.toast('Deleted', 'info', { time, action: { label: 'Undo', run: () => undone.push(name) } })
  remove('A long answer', 20_000)
  for (const name of ['Milk', 'Eggs', 'Bread']) remove(name)
  page.state.ui.toast!.action!.run()
  vi.advanceTimersByTime(8000)
  page.state.ui.toast!.action!.run()
  vi.advanceTimersByTime(20_000)
  expect(shown()).toBeUndefined()
  expect(undone).toEqual(['Bread', 'A long answer'])

  let reached: unknown = 'Undo'
  vi.stubGlobal('document', { querySelector: () => reached })
  remove('Tea')
  vi.advanceTimersByTime(60_000)
  expect(shown()).toBe('Deleted')
  reached = null
  vi.advanceTimersByTime(1000)
  expect(shown()).toBeUndefined()
  vi.unstubAllGlobals()
  vi.useRealTimers()
})
