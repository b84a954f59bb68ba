import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { build } from 'vite'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { fakeTool } from '../../core/loop/fake-tool.ts'
import { type Bench, lookOften, type StartOptions, start } from '../../start.ts'
import type { parts as PageParts } from './page/page.ts'

declare const parts: typeof PageParts

let distDir: string

beforeAll(async () => {
  distDir = await mkdtemp(join(tmpdir(), 'brennic-page-'))
  await build({
    root: join(import.meta.dirname, 'page'),
    configFile: false,
    logLevel: 'error',
    build: { outDir: distDir, emptyOutDir: true },
  })
})
afterAll(() => rm(distDir, { recursive: true }))

async function startWithPage(options?: StartOptions): Promise<Bench> {
  const bench = await start(options)
  bench.app.distDir = distDir
  const { handle } = bench.app
  bench.app.handle = (req, res, url, who) => {
    if (url.pathname.startsWith('/assets')) res.setHeader('Content-Security-Policy', "default-src 'self'")
    return handle(req, res, url, who)
  }
  return bench
}

const started = (page: Page) => page.waitForFunction(() => parts.started)

/** Another window of the same browser. */
async function nextWindow(bench: Bench, page: Page): Promise<Page> {
  const next = await page.browserContext().newPage()
  lookOften(next.mainFrame())
  await next.goto(`${bench.url}/?t=${bench.token}`)
  await started(next)
  return next
}

test('the token leaves the address and survives a reload', async () => {
  await using bench = await startWithPage()
  const page = await bench.page(`/?t=${bench.token}&quickask=1`)
  await started(page)
  const look = () => page.evaluate(() => [location.pathname + location.search, parts.launchQuery.toString()])
  expect(await look()).toEqual(['/', `t=${bench.token}&quickask=1`])
  await page.reload()
  await started(page)
  expect(await look()).toEqual(['/', ''])
})

test('what people take from a page opens stored files and nothing else', async () => {
  await using bench = await startWithPage()
  const page = await bench.page()
  await started(page)
  const { id } = await bench.upload('a.txt', 'A')
  const address = await page.evaluate((id) => parts.fileUrl(id, 'a b.txt'), id)
  expect(address).not.toContain(bench.token)
  const reply = await fetch(bench.url + address)
  expect([await reply.text(), reply.headers.get('content-disposition')]).toEqual([
    'A',
    expect.stringContaining('a%20b.txt'),
  ])
  for (const path of ['/api/state', `/api/files/${id}/pages`]) {
    const { search } = new URL(address, bench.url)
    expect((await fetch(bench.url + path + search)).status).toBe(401)
  }
})

test('all windows share one event stream; one that cannot follow loads the state anew', async () => {
  await using bench = await startWithPage()
  const first = await bench.page()
  await started(first)
  const second = await nextWindow(bench, first)
  const third = await nextWindow(bench, first)
  // The bench follows the events too.
  expect(bench.app.events.clients.size).toBe(2)

  const { id } = await bench.post('/api/chats')
  const knows = (chatId: string) => parts.store.getState().chats.some((chat) => chat.id === chatId)
  for (const page of [first, second, third]) await page.waitForFunction(knows, {}, id)

  await third.close()
  const blocked = second.evaluate(() => {
    const end = Date.now() + 1500
    while (Date.now() < end);
  })
  for (let sent = 0; sent < 12; sent++) bench.app.events.emit('toast', { text: 'x'.repeat(1024 * 1024) })
  const late = await bench.post('/api/chats')
  await blocked
  await second.waitForFunction(knows, {}, late.id)
  expect(bench.app.events.clients.size).toBe(2)
})

test('whatever waits in three windows holds up neither a click on Allow nor a search', async () => {
  const tool = fakeTool('write_note', { risk: 'write' })
  await using bench = await startWithPage({ tools: [tool] })
  const first = await bench.page()
  await started(first)
  const windows = [first, await nextWindow(bench, first), await nextWindow(bench, first)]
  const runs = windows.flatMap((page) =>
    [1, 2, 3].map(() =>
      page.evaluate(() =>
        parts.post('/api/tools/run', { name: 'write_note' }).catch(({ message }: Error) => message),
      ),
    ),
  )
  await vi.waitUntil(() => bench.app.approvals.list().length === runs.length)
  const found = await first.evaluate(() => parts.api('/api/search?q=note'))
  expect(found).toHaveProperty('results')
  // What a page did not hear of, it looks for when its line is back.
  for (const stream of bench.app.events.clients.keys()) stream.destroy()
  for (const { id } of bench.app.approvals.list())
    await first.evaluate((id) => parts.post(`/api/approvals/${id}`, { decision: 'allow' }), id)
  for (const run of runs) expect(await run).toMatchObject({ text: 'write_note is done' })
})

test('an upload tells how far it is; its failure is the server’s sentence', async () => {
  await using bench = await startWithPage()
  const page = await bench.page()
  await started(page)
  const { record, steps } = await page.evaluate(async () => {
    const steps: number[] = []
    const file = new File(['x'.repeat(3_000_000)], 'ä & b.txt')
    const record = await parts.uploadToServer(file, (sent) => steps.push(sent), { private: true })
    return { record, steps }
  })
  expect(record).toMatchObject({ name: 'ä & b.txt', size: 3_000_000, private: true })
  expect(steps.at(-1)).toBe(1)
  bench.app.token = 'another'
  const failure = page.evaluate(() =>
    parts.uploadToServer(new File([''], 'a')).catch(({ message }) => message),
  )
  expect(await failure).toBe('unauthorized')
})
