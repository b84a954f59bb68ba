import { once } from 'node:events'
import { readdir, readFile } from 'node:fs/promises'
import { request } from 'node:http'
import { join } from 'node:path'
import { json } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { type Bench, start } from '../../start.ts'
import { watchEventLoop } from '../../work.ts'
import { fakeTool } from '../loop/fake-tool.ts'

let bench: Bench
beforeAll(async () => {
  bench = await start()
})
afterAll(() => bench[Symbol.asyncDispose]())

async function upload(query: string, body: BodyInit) {
  const response = await bench.fetch(`/api/upload?${query}`, {
    method: 'POST',
    body,
    duplex: 'half',
  } as RequestInit)
  return { status: response.status, ...(await response.json()) }
}

const MB = 1024 * 1024

/** Bytes that are made as they are sent. */
const flood = (size: number) => {
  let left = size
  const piece = new Uint8Array(MB)
  return new ReadableStream({
    pull(controller) {
      if (left <= 0) return controller.close()
      controller.enqueue(piece.subarray(0, Math.min(MB, left)))
      left -= MB
    },
  })
}

test('an upload comes back as it went in, whole or in ranges', async () => {
  const meta = await upload('name=notes%20(1).txt', '0123456789')
  expect(meta).toMatchObject({ name: 'notes (1).txt', mime: 'text/plain', kind: 'text', chars: 10, size: 10 })
  const path = `/api/files/${meta.id}`

  const whole = await bench.fetch(path)
  expect(await whole.text()).toBe('0123456789')
  expect(Object.fromEntries(whole.headers)).toMatchObject({
    'content-disposition': `inline; filename="notes%20(1).txt"; filename*=UTF-8''notes%20%281%29.txt`,
    'cache-control': 'private, max-age=3600',
    'accept-ranges': 'bytes',
    'content-security-policy': 'sandbox',
  })
  expect((await bench.fetch(`${path}?name=other.txt`)).headers.get('content-disposition')).toContain(
    'other.txt',
  )

  const german = await upload(
    'name=gruss.yaml&mime=application/yaml',
    Buffer.from('Gr\u00fc\u00dfe', 'latin1'),
  )
  const typeOf = async (path: string) => (await bench.fetch(path)).headers.get('content-type')
  expect(await typeOf(path)).toBe('text/plain; charset=utf-8')
  expect(await typeOf(`/api/files/${german.id}?plain`)).toBe('text/plain; charset=windows-1252')

  const ranges: [string, number, string, string | null][] = [
    ['bytes=2-4', 206, '234', 'bytes 2-4/10'],
    ['bytes=7-', 206, '789', 'bytes 7-9/10'],
    ['bytes=7-99', 206, '789', 'bytes 7-9/10'],
    ['bytes=-3', 206, '789', 'bytes 7-9/10'],
    ['bytes=10-', 416, '', 'bytes */10'],
    ['bytes=1-2,4-5', 200, '0123456789', null],
  ]
  for (const [Range, status, text, contentRange] of ranges) {
    const part = await bench.fetch(path, { headers: { Range } })
    expect([part.status, await part.text(), part.headers.get('content-range')], Range).toEqual([
      status,
      text,
      contentRange,
    ])
  }
})

describe('a private upload', () => {
  test('is there as long as the program runs, and never on the disk', async () => {
    const meta = await upload('name=diary.txt&private=1', 'Dear diary')
    expect(meta).toMatchObject({ private: true, kind: 'text', chars: 10 })
    expect(await (await bench.fetch(`/api/files/${meta.id}`)).text()).toBe('Dear diary')
    expect((await readdir(join(bench.dir, 'files'))).filter((name) => name.includes(meta.id))).toEqual([])
  })

  test('may be binary whatever its name says', async () => {
    const sheet = await upload('name=x.xlsx&private=1', new Uint8Array(500))
    expect(sheet.kind).toBe('binary')
    expect(sheet).not.toHaveProperty('chars')
  })
})

test('what is shown in a frame carries the key of that one file, not the launch token', async () => {
  const { id } = await upload('name=a.html&mime=text/html', '<script>stolen = location.href</script>')
  const { id: other } = await upload('name=b.txt', 'b')
  const shown = await fetch(`${bench.url}/api/files/${id}?t=${bench.token}&name=c.html`, {
    headers: { 'Sec-Fetch-Dest': 'iframe' },
    redirect: 'manual',
  })
  const address = new URL(shown.headers.get('location')!, bench.url)
  expect(shown.status).toBe(302)
  expect(address.href).not.toContain(bench.token)
  expect((await fetch(address)).status).toBe(200)

  // The key opens nothing else, and nothing but reading.
  const key = address.searchParams.get('key')
  for (const [path, method] of [
    [`/api/files/${other}`, 'GET'],
    [`/api/files/${id}/pages`, 'GET'],
    ['/api/state', 'GET'],
    [`/api/files/${id}`, 'DELETE'],
  ]) {
    expect((await fetch(`${bench.url}${path}?key=${key}`, { method })).status, `${method} ${path}`).toBe(401)
  }

  // Other programs get the file by its key, too.
  await bench.post('/api/open', { url: `${bench.url}/api/files/${id}?t=${bench.token}` })
  expect(bench.bridge.opened).toEqual([`${bench.url}/api/files/${id}?key=${key}`])
  for (const url of [`${bench.url}/?t=${bench.token}`, `https://example.com/${bench.token}`]) {
    await expect(bench.post('/api/open', { url })).rejects.toMatchObject({ status: 400 })
  }
  expect(bench.bridge.opened).toHaveLength(1)
})

test('400 MB arrive without holding the program, and a byte more is refused', async () => {
  const before = process.memoryUsage().rss
  const longestHold = watchEventLoop()
  const large = await upload('name=film.bin', flood(400 * MB))
  const hold = longestHold()
  expect(large).toMatchObject({ status: 200, size: 400 * MB })
  // Kept in memory, the upload would take 400 MB and hold the core for a second.
  expect(hold).toBeLessThan(200)
  expect((process.memoryUsage().rss - before) / MB).toBeLessThan(250)

  const refused = await upload('name=film.bin', flood(400 * MB + 1))
  expect(refused).toMatchObject({ status: 500, error: 'Upload is larger than 400 MB' })
  expect((await readdir(bench.app.store.filesDir)).filter((name) => name.endsWith('.tmp'))).toEqual([])
})

test('a proxy that ends each of its connections still hears why a body was refused halfway', async () => {
  const headers = { 'x-brennic-token': bench.token, connection: 'close' }
  const onward = request(`${bench.url}/api/chats`, { method: 'POST', headers })
  const [[reply]] = await Promise.all([once(onward, 'response'), pipeline(flood(60 * MB), onward)])
  expect(await json(reply)).toEqual({ error: 'Request is larger than 20 MB' })
})

test('files of this PC are attached as copies', async () => {
  const path = join(bench.dir, 'settings.json')
  const meta = await bench.post('/api/files/attach', { path })
  expect(meta).toMatchObject({ name: 'settings.json', kind: 'text' })
  expect(await (await bench.fetch(`/api/files/${meta.id}`)).text()).toBe(await readFile(path, 'utf8'))
  expect(await bench.post('/api/files/attach', { path, private: true })).toMatchObject({ private: true })
  await expect(bench.post('/api/files/attach', { path: bench.dir })).rejects.toThrow(
    'That file no longer exists.',
  )
  await expect(bench.post('/api/files/attach')).rejects.toThrow('path is required')
})

test('what was attached in a private chat goes with it, sent or not, and stays when the chat is saved', async () => {
  const attach = (chatId: string) => upload(`private=1&chat=${chatId}&name=a.txt`, 'Between us')
  const isThere = async ({ id }: { id: string }) => (await bench.fetch(`/api/files/${id}`)).ok
  const [ended, saved] = [
    await bench.post('/api/chats', { private: true }),
    await bench.post('/api/chats', { private: true }),
  ]
  const [sent, unsent, removed] = [await attach(ended.id), await attach(ended.id), await attach(ended.id)]
  await bench.ask(ended.id, 'Read this', { attachmentIds: [sent.id] })
  for (const { id } of [sent, removed]) await bench.delete(`/api/files/${id}`)
  expect(await Promise.all([sent, unsent, removed].map(isThere))).toEqual([true, true, false])

  await bench.delete(`/api/chats/${ended.id}`)
  expect(await Promise.all([sent, unsent, await attach(ended.id)].map(isThere))).toEqual([
    false,
    false,
    false,
  ])

  const waiting = await attach(saved.id)
  await bench.ask(saved.id, 'Hello')
  await bench.post(`/api/chats/${saved.id}/save`)
  await bench.restart()
  expect(await isThere(waiting)).toBe(true)
})

test('what an agent of a private chat has seen and was given goes with the chat', async () => {
  const look = fakeTool('look', {
    run: async () => ({ text: '', images: [{ mime: 'image/png', data: 'AAAA' }] }),
  })
  await using bench = await start({ tools: [look] })
  const { id } = await bench.post('/api/chats', { private: true })
  bench.model.reply({ tools: [{ name: 'look' }] }, 'Seen.')
  const contextPaths = [join(import.meta.dirname, 'files.test.ts')]
  await bench.post('/api/swarms', {
    goal: 'Look',
    count: 1,
    areas: ['All'],
    contextPaths,
    tools: ['web'],
    chatId: id,
  })
  await bench.event('agent.status', ({ status }) => status === 'done')
  const { privateFiles } = bench.app.store
  expect([...privateFiles.values()].map(({ meta }) => meta.name)).toEqual(['Swarm context.txt', 'look.png'])
  await bench.delete(`/api/chats/${id}`)
  expect(privateFiles.size).toBe(0)
})
