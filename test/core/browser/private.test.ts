import { existsSync, mkdirSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { runProgram } from '../../../core/system/platform.ts'
import { browserUser, Site, withBrowser } from '../../fakes/browser.ts'
import { freshFolder, start } from '../../start.ts'

const ICON = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7'

test('what a private chat looks for in the browser stands nowhere in the data folder', async () => {
  const site = new Site()
  onTestFinished(() => site.close())
  await site.listen()
  const head = { 'content-disposition': 'attachment; filename=found.csv' }
  site.on('GET /export', (_, res) => void res.writeHead(200, head).end('a,b'))
  site.page(
    '/search',
    `<link rel=icon href="${ICON}"><title>Found</title><a href="/export?q=wombat-4">CSV</a>`,
  )
  await using bench = await start()
  const downloads = await freshFolder()
  bench.app.downloadsDir = downloads
  const { id: chatId } = await bench.post('/api/chats', { private: true })
  const browser = withBrowser(bench)
  const use = browserUser(bench, { chatId })
  await use('open', { url: `${site.origin}/search?q=wombat-3` })
  await use('click', { ref: 1 })
  await expect.poll(() => readdirSync(downloads)).toEqual(['found.csv'])
  await browser[Symbol.asyncDispose]()
  expect((await runProgram('grep', ['-rlaE', 'wombat-[34]', bench.dir])).out).toBe('')
})

test('a private chat that is closed takes the copies of its pages with it, while the browser runs on', async () => {
  const site = new Site()
  onTestFinished(() => site.close())
  await site.listen()
  const page = site.page('/found', '<p>Found', { 'cache-control': 'max-age=900' })
  await using bench = await start()
  await using _browser = withBrowser(bench)
  const { id: chatId } = await bench.post('/api/chats', { private: true })
  await browserUser(bench, { chatId })('open', { url: `${page}?q=wombat-5` })
  const found = async () => (await runProgram('grep', ['-rla', 'wombat-5', bench.dir])).out
  await expect.poll(found).toContain('cached-pages')
  await bench.delete(`/api/chats/${chatId}`)
  await expect.poll(found).toBe('')
})

test('the copies of pages that a kill has left go at the next start', async () => {
  await using bench = await start()
  const left = join(bench.dir, 'engine', 'browser', 'daduv-browser', 'cached-pages')
  mkdirSync(left, { recursive: true })
  await using _browser = withBrowser(bench)
  await expect.poll(() => existsSync(left)).toBe(false)
})
