import { expect, test } from 'vitest'
import type { Chat } from '../../../common/chats.ts'
import { messageText } from '../../../common/message-text.ts'
import { start } from '../../start.ts'
import { openPage } from '../page.ts'

const words = (count: number, word: string) =>
  Array.from({ length: count }, (_, index) => `${word}${index} `).join('')
const rest = (ms: number) => new Promise((go) => setTimeout(go, ms))

test('switching between two streaming chats shows each to the letter', async () => {
  await using bench = await start()
  using page = await openPage(bench)
  const { send, newChat, openChat } = page.state
  const texts = [words(200, 'a'), words(200, 'b')]
  bench.model.reply({ text: texts[0], pace: 4 }, { text: texts[1], pace: 4 })
  const first = await send('Tell me of a')
  await newChat()
  const second = await send('Tell me of b')

  const wrong: string[] = []
  let looks = 0
  const shownText = () => messageText(page.state.chat?.messages[1])
  page.store.subscribe(({ chatId }) => {
    looks++
    if (!texts[chatId === first ? 0 : 1].startsWith(shownText())) wrong.push(shownText())
  })
  for (let turn = 0; page.state.busy[first] && page.state.busy[second]; turn++) {
    await openChat(turn % 2 ? second : first)
    await rest(45)
  }
  await page.until(({ chat }) => chat?.messages[1] && !page.state.busy[chat.id])
  await rest(50)

  expect(wrong).toEqual([])
  expect(looks).toBeGreaterThan(50)
  const { messages }: Chat = await bench.get(`/api/chats/${page.state.chatId}`)
  expect(page.state.chat?.messages).toEqual(messages)
  expect(texts).toContain(shownText())
})

test('a gap in the text, and what happened before a chat was read, are made good', async () => {
  await using bench = await start()
  using page = await openPage(bench)
  const { id } = await bench.post('/api/chats')
  bench.model.reply({ text: words(60, 'x'), pace: 8 })
  const answer = bench.ask(id, 'Go')
  await bench.event('msg.delta')

  // The reply is older than the words that arrive while it travels.
  let deliver = () => {}
  page.delays[`/api/chats/${id}`] = new Promise<void>((resolve) => {
    deliver = resolve
  })
  const opening = page.state.openChat(id)
  await rest(150)
  deliver()
  await opening
  const { parts } = page.state.chat!.messages[1] as { parts: { text: string }[] }
  expect(words(60, 'x').startsWith(parts[0].text)).toBe(true)
  expect(parts[0].text.length).toBeGreaterThan(40)

  // Words that never came.
  page.store.setState(({ chat, paneChats }) => {
    const messages = chat!.messages.with(1, {
      ...chat!.messages[1],
      parts: [{ type: 'text', text: 'x0' }],
    } as never)
    const cut = { ...chat!, messages }
    return { chat: cut, paneChats: { ...paneChats, [id]: cut } }
  })
  await page.until(({ chat }) => messageText(chat?.messages[1]).length > 40, 1000)
  await answer
})

test('a streamed word leaves every other record as it was', async () => {
  await using bench = await start()
  using page = await openPage(bench)
  const { send, openChat } = page.state
  const other = await send('One')
  await page.until(({ busy }) => !busy[other])
  await page.state.newChat()
  const id = await send('Two')
  await page.until(({ busy }) => !busy[id])
  await openChat(other, 'right')
  await openChat(id, 0)
  bench.model.reply({ text: words(20, 'w'), pace: 20 })
  await send('Three')
  await page.until(({ chat }) => messageText(chat?.messages[3]).includes('w3'))

  const before = page.state
  await page.until(({ chat }) => messageText(chat?.messages[3]).includes('w9'))
  const after = page.state
  const changed = Object.keys(after).filter((key) => after[key as never] !== before[key as never])
  expect(changed.sort()).toEqual(['chat', 'paneChats'])
  expect(after.paneChats[other]).toBe(before.paneChats[other])
  expect(after.chat).toBe(after.paneChats[id])
  expect(after.chat!.messages.filter((message, at) => message !== before.chat!.messages[at])).toHaveLength(1)
  await page.until(({ busy }) => !busy[id])
})

test('an answer in a chat that is not shown moves nothing but the lists', async () => {
  await using bench = await start()
  using page = await openPage(bench)
  const { id } = await bench.post('/api/chats')
  bench.model.reply({ text: words(40, 'w'), pace: 10 })
  let changes = 0
  page.store.subscribe((state, before) => {
    changes++
    expect(state.paneChats).toBe(before.paneChats)
  })
  await bench.ask(id, 'Go')
  await page.until(({ busy }) => !busy[id])
  expect(bench.events.filter(({ type }) => type === 'msg.delta').length).toBeGreaterThan(5)
  expect(changes).toBeLessThan(20)
})
