/**
 * The whole interface in a real browser, on the real core:
 *
 *     const open = builtWindow()
 *
 *     test('…', async () => {
 *       await using bench = await start()
 *       const page = await open(bench)
 *       await page.keyboard.type('Hello')
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { build } from 'vite'
import { afterAll, beforeAll, vi } from 'vitest'
import type { Bench } from '../start.ts'

/** Where many tests run at once, a browser takes its time. */
const PATIENCE = 60_000

/** Builds the interface as it stands, once for a test file. The page that it opens is ready for typing. */
export function builtWindow(): (bench: Bench) => Promise<Page> {
  vi.setConfig({ testTimeout: PATIENCE, hookTimeout: PATIENCE })
  let distDir: string
  beforeAll(async () => {
    distDir = await mkdtemp(join(tmpdir(), 'brennic-window-'))
    const root = join(import.meta.dirname, '..', '..')
    await build({ root, logLevel: 'error', build: { outDir: distDir, emptyOutDir: true } })
  })
  afterAll(() => rm(distDir, { recursive: true }))

  return async (bench) => {
    bench.app.distDir = distDir
    const page = await bench.page()
    await page.waitForSelector('#composer:focus')
    return page
  }
}
