/**
 * What the whole test run shares: one folder for everything temporary, one Chromium and one built interface.
 * The last two are made when the first test asks for them. Every page lives in a browser context of its own,
 * so tests share nothing but the process.
 */
import { execFile } from 'node:child_process'
import { chmod, mkdtemp, rm } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import puppeteer, { type Browser } from 'puppeteer-core'
import type { TestProject } from 'vitest/node'
import { findChromium } from '../scripts/chromium.mjs'
import { isInterfaceBuilt, ownNode, ROOT } from '../scripts/setup.mjs'

declare module 'vitest' {
  interface ProvidedContext {
    /** Answers with the address by which the shared browser is driven, and with the interface's folder. */
    sharedDoor: string
  }
}

const FLAGS = [
  '--disable-gpu',
  '--disable-quic',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--site-per-process',
]

const launch = () =>
  puppeteer.launch({
    executablePath: findChromium(),
    args: process.getuid?.() === 0 ? [...FLAGS, '--no-sandbox'] : FLAGS,
  })

/** The interface as it stands now. `npm test` has built it already. */
async function builtInterface(folder: string): Promise<string> {
  if (isInterfaceBuilt()) return join(ROOT, 'dist')
  const dist = join(folder, 'interface')
  const vite = join(ROOT, 'node_modules', 'vite', 'bin', 'vite.js')
  // Each run builds into a folder of its own, so several may build at once.
  const args = [vite, 'build', '--bypass-lock', '--logLevel', 'error', '--outDir', dist]
  await promisify(execFile)(ownNode(), args, {
    cwd: ROOT,
    env: { ...process.env, NODE_ENV: 'production' },
  })
  return dist
}

export default async function setup(project: TestProject) {
  const folder = await mkdtemp(join(tmpdir(), 'brennic-tests-'))
  // Some tests give up their rights.
  await chmod(folder, 0o755)
  // The test processes inherit it: even a test that was cut short leaves nothing behind.
  process.env.TMPDIR = folder
  process.env.LC_ALL = 'C.UTF-8'
  let browser: Promise<Browser> | undefined
  let dist: Promise<string> | undefined
  const door = createServer(async (req, res) => {
    try {
      if (req.url === '/interface') res.end(await (dist ??= builtInterface(folder)))
      else res.end((await (browser ??= launch())).wsEndpoint())
    } catch (error) {
      res.writeHead(500).end(String(error))
    }
  })
  await new Promise<void>((resolve) => door.listen(0, '127.0.0.1', resolve))
  project.provide('sharedDoor', `http://127.0.0.1:${(door.address() as AddressInfo).port}`)
  return async () => {
    door.close()
    await (await browser)?.close()
    await rm(folder, { recursive: true, force: true, maxRetries: 3 })
  }
}
