import { join } from 'node:path'
import { build } from 'vite'
import { expect, test } from 'vitest'
import { start } from '../../start.ts'

declare const parts: any
test('poll', async () => {
  const distDir = '/tmp/brennic-poll'
  await build({
    root: join(import.meta.dirname, 'page'),
    configFile: false,
    logLevel: 'error',
    build: { outDir: distDir, emptyOutDir: true },
  })
  await using bench = await start()
  bench.app.distDir = distDir
  const { handle } = bench.app
  let cut = false
  const log: [string, number][] = []
  let t0 = Date.now()
  bench.app.handle = (req, res, url, who) => {
    log.push([url.pathname, Date.now() - t0])
    if (cut) {
      res.destroy()
      return Promise.resolve()
    }
    if (url.pathname.startsWith('/assets')) res.setHeader('Content-Security-Policy', "default-src 'self'")
    return handle(req, res, url, who)
  }
  const page = await bench.page()
  await page.waitForFunction(() => parts.started)
  await page.evaluate(async () => {
    await parts.store.getState().newPrivateChat()
    await parts.store.getState().send('Between us')
    await new Promise((go) => setTimeout(go, 500))
  })
  const messages = () => page.evaluate(() => JSON.stringify(parts.store.getState().chat.messages))
  const before = await messages()
  for (let round = 0; round < 2; round++) {
    cut = true
    for (const client of bench.app.events.clients.keys()) client.destroy()
    await new Promise((go) => setTimeout(go, 1000))
    cut = false
    await page.waitForFunction(() => parts.store.getState().connection === 'open', { timeout: 8000 })
    await new Promise((go) => setTimeout(go, 500))
  }
  expect(await messages()).toBe(before)
  log.length = 0
  t0 = Date.now()
  await new Promise((go) => setTimeout(go, 45_000))
  console.log('LOG', JSON.stringify(log))
}, 100_000)
