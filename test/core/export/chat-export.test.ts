import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { Chat } from '../../../common/chats/chats.ts'
import { HOUR } from '../../../common/time.ts'
import { buildChatExport } from '../../../core/export/chat-export.ts'
import { type Bench, start } from '../../start.ts'
import { fakeTool } from '../loop/fake-tool.ts'

const KEY = 'sk-or-v1-abcdefghij0123456789'
const MB = 1024 ** 2

const look = fakeTool('look_up', {
  category: 'web',
  risk: 'read',
  run: async () => ({
    text: `${KEY} found`,
    meta: { sources: [{ kind: 'web', title: 'Eggs', url: 'https://eggs.test/' }] },
  }),
})

let bench: Bench
let chat: Chat

beforeAll(async () => {
  bench = await start({ tools: [look] })
  vi.stubEnv('HOME', join(bench.dir, 'home'))
  vi.stubEnv('TZ', 'UTC')
  const { id } = await bench.post('/api/chats')
  bench.model.reply(
    {
      reasoning: 'A secret thought',
      text: 'Let me see.',
      tools: [{ name: 'look_up', args: { password: 'hunter2' } }],
    },
    'Boil it [1].\n\n| Egg | Minutes |\n|--|--|\n| Soft | 5 |\n\n```ts\nboil(egg < 5)\n```',
  )
  await bench.ask(id, `How? My key is ${KEY}, see /home/ann/x.txt`)
  await bench.patch(`/api/chats/${id}`, { title: 'Eggs: soft/hard' })
  chat = await bench.get(`/api/chats/${id}`)
})
afterAll(async () => {
  vi.unstubAllEnvs()
  await bench[Symbol.asyncDispose]()
})

const get = async (query = '') => {
  const reply = await bench.fetch(`/api/chats/${chat.id}/export${query}`)
  return {
    type: reply.headers.get('content-type'),
    policy: reply.headers.get('content-security-policy'),
    text: await reply.text(),
  }
}

test('a chat comes as Markdown, as a page and as a record, without its secrets', async () => {
  const [md, html, json] = [await get(), await get('?format=HTML'), await get('?format=json')]
  expect([md.type, html.type, json.type]).toEqual([
    'text/markdown; charset=utf-8',
    'text/html; charset=utf-8',
    'application/json; charset=utf-8',
  ])
  expect(html.policy).toBe('sandbox')
  for (const { text } of [md, html, json]) {
    expect(text).not.toMatch(/sk-or|ann|hunter2|secret thought/)
    expect(text).toMatch(/My key is \[redacted\], see (<|&lt;)path(>|&gt;)/)
  }
  expect(md.text).toContain(
    `Sources:\n\n- [1] Eggs — https://eggs.test/\n\n> Tool **look_up** (done)\n> [redacted] found`,
  )
  expect(md.text).toMatch(/\n---\n\nModels: .+\nTokens: \d+\n\nHidden: 2 secrets and 1 file path\n$/)
  expect(html.text).toContain('<td>Soft</td><td>5</td>')
  expect(html.text).toContain('<pre><code class="language-ts">boil(egg &lt; 5)</code></pre>')
  expect(JSON.parse(json.text)).toMatchObject({
    title: 'Eggs: soft/hard',
    messages: [{ role: 'user' }, { parts: [{}, { type: 'tool', args: { password: '[redacted]' } }, {}] }],
    stats: { messages: 2, toolCalls: 1 },
  })

  const plain = (await get('?tools=0&meta=0&redact=0')).text
  expect(plain).toContain(KEY)
  expect(plain).toMatch(/^# Eggs: soft\/hard\n\nExported from Brennic AI\n\n## You\n/)
  expect(plain).not.toMatch(/look_up|Tokens/)
})

test('an export bears its day, by the clock of whoever asks for it', async () => {
  const before = Date.now()
  const { exportedAt } = JSON.parse((await get('?format=json')).text)
  expect(Date.parse(exportedAt)).toBeGreaterThanOrEqual(before)
  expect(Date.parse(exportedAt)).toBeLessThanOrEqual(Date.now())

  const made = (more: object) =>
    buildChatExport(chat, undefined, { exportedAt: '2026-03-01T22:30Z', ...more })
  const inTokyo = new Date('2026-03-02T07:30Z').toLocaleString()
  const asked = new Date(chat.messages[0].createdAt + 9 * HOUR).toLocaleString()
  const { html, markdown } = await made({ timezone: 'Asia/Tokyo' })
  expect(markdown).toContain(`Exported from Brennic AI, ${inTokyo}\n`)
  expect(html).toContain(`Exported from Brennic AI on ${inTokyo}`)
  expect(html).toContain(`>${asked}</time>`)
  expect((await made({ exportedAt: 'the last day' })).markdown).toContain('Brennic AI, the last day\n')
})

test('a PDF is printed by the desktop; without a printer the page itself comes', async () => {
  const post = (path: string, body = {}) =>
    bench.fetch(`/api/chats/${chat.id}/${path}`, { method: 'POST', body: JSON.stringify(body) })
  expect((await post('export-pdf')).headers.get('content-type')).toBe('text/html; charset=utf-8')
  const save = async (format: string) => (await post('export-file', { format, tools: 'off' })).json()
  const folder = join(bench.dir, 'home', 'Downloads')
  expect(await save('pdf')).toEqual({
    path: join(folder, 'Eggs softhard.html'),
    format: 'pdf',
    fallback: true,
    hidden: '1 secret and 1 file path',
  })

  const printPdf = vi.fn(async (_html: string) => Buffer.from('%PDF-1.4'))
  bench.bridge.printPdf = printPdf
  const pdf = await post('export-pdf')
  expect([pdf.headers.get('content-type'), await pdf.text()]).toEqual(['application/pdf', '%PDF-1.4'])
  expect(printPdf.mock.lastCall![0]).toContain('<h1>Eggs: soft/hard</h1>')
  expect(await save('PDF')).toMatchObject({ path: join(folder, 'Eggs softhard.pdf'), format: 'pdf' })

  expect((await save('md')).path).toBe(join(folder, 'Eggs softhard.md'))
  const { path } = await save('md')
  expect(path).toBe(join(folder, 'Eggs softhard (2).md'))
  expect(await readFile(path, 'utf8')).not.toContain('look_up')
})

test('private and missing chats are refused', async () => {
  const hidden = await bench.post('/api/chats', { private: true })
  for (const path of ['export-pdf', 'export-file']) {
    await expect(bench.post(`/api/chats/${hidden.id}/${path}`)).rejects.toMatchObject({ status: 403 })
    await expect(bench.post(`/api/chats/nobody/${path}`)).rejects.toMatchObject({ status: 404 })
  }
  await expect(bench.get(`/api/chats/${hidden.id}/export`)).rejects.toThrow('Save it to history first.')
})

test('a card is named where nothing else stands in its message', async () => {
  const document = { title: 'Plan', kind: 'docx', version: 2 }
  const cards = [
    { type: 'document', document },
    { type: 'story', storyId: 's1' },
  ]
  const messages = cards.map((card) => ({ role: 'assistant', parts: [card] }))
  const { markdown, html } = await buildChatExport({ messages } as unknown as Chat)
  for (const line of ['Document: Plan (docx, v2)', 'Story video']) {
    expect(markdown).toContain(`\n\n${line}\n`)
    expect(html).toContain(`<p>${line}</p>`)
  }
})

test('the contents of a page name what was asked', async () => {
  const ask = (text: string, id: string) => ({ id, role: 'user', text })
  const answer = { id: 'a', role: 'assistant', parts: [{ type: 'text', text: 'Ten minutes.' }] }
  const contents = async (messages: unknown[]) =>
    /<nav.*<\/nav>/s.exec((await buildChatExport({ messages } as unknown as Chat)).html)?.[0]
  expect(await contents([ask('How **long**?', 'm1'), answer])).toBeUndefined()
  expect(await contents([ask('How **long**?', 'm1'), answer, ask('', 'm2'), answer])).toMatch(
    /<li><a href="#msg-0">How long\?<\/a><\/li>\n<li><a href="#msg-2">You 3<\/a><\/li>\n<\/ol>/,
  )
})

test('pictures and clips stand within the page up to 10 MB together', async () => {
  const folder = join(bench.dir, 'pictures')
  await mkdir(folder)
  const sizes = { big: 6, second: 5, small: 1 }
  for (const [name, size] of Object.entries(sizes))
    await writeFile(join(folder, name), Buffer.alloc(size * MB))
  const photo = sharp({ create: { width: 3000, height: 1500, channels: 3, background: 'red' } })
  await photo
    .withExif({ IFD0: { Make: 'Phone' } })
    .jpeg()
    .toFile(join(folder, 'photo'))
  const picture = (id: string) => ({ id, name: `${id}.jpg`, mime: 'image/jpeg', size: 1536, kind: 'image' })
  const clip = (id: string, mime = 'video/mp4') => {
    return { type: 'media', file: { id, name: `${id}.mp4`, mime }, engine: 'e' }
  }
  const attachments = ['photo', 'gone', 'big'].map(picture)
  const message = { id: 'm1', role: 'user', text: '', attachments }
  const step = { type: 'tool', name: 'look', status: 'done', args: {}, result: 'y'.repeat(4500) }
  const edit = { ...clip('second'), variations: [clip('second').file, clip('small').file] }
  const clips = [clip('big', 'video/mp4" onerror="x'), edit]
  const answer = {
    id: 'm2',
    role: 'assistant',
    parts: [{ type: 'reasoning', text: 'hm' }, ...clips, { type: 'media' }, step],
  }
  const store = { filePath: (id: string) => join(folder, id), getPrivateFile: () => undefined }

  const made = await buildChatExport({ title: '', messages: [message, answer] } as unknown as Chat, store)
  expect(made.omitted).toEqual([
    { name: 'gone.jpg', reason: 'file not found' },
    { name: 'big.jpg', reason: 'could not read file' },
    { name: 'second.mp4', reason: 'over 10 MB embed cap', size: 5 * MB },
  ])
  expect(made.stats).toMatchObject({ attachments: 6, imagesEmbedded: 3, omitted: 3 })
  expect(made.markdown).toContain('- photo.jpg (1.5 KB)\n')
  expect(made.markdown).toContain('y\n> …[500 characters cut]…\n')
  expect(made.markdown).toContain('Omitted:\n- gone.jpg (file not found)\n- big.jpg (could not read file)\n')
  expect(made.html).toContain('<video src="data:video/mp4&quot; onerror=&quot;x;base64,AAAA')
  expect(made.html).toContain('<li>gone.jpg (1.5 KB)</li>')
  expect(made.json.messages[1].parts).toMatchObject([
    { type: 'media', file: { id: 'big', engine: 'e' } },
    {},
    {},
    {},
    {},
  ])
  const shown = Buffer.from(/<img src="data:image\/jpeg;base64,([^"]+)"/.exec(made.html)![1], 'base64')
  // The picture does not tell who took it, and where.
  const { width, exif } = await sharp(shown).metadata()
  expect([width, exif]).toEqual([2000, undefined])

  const listed = await buildChatExport({ messages: [message, answer] } as unknown as Chat, store, {
    images: 'no',
  })
  expect([listed.title, listed.omitted, listed.stats.attachments]).toEqual(['Chat', [], 6])
  expect(listed.html).toContain('<p class="media-listed">small.mp4</p>')
})
