/**
 * What outlives a test file: one folder for everything temporary, one built interface, and a Chromium for each
 * worker. The last two are made when the first test asks for them. Every page lives in a browser context of its own.
 *
 * Files that run side by side must not share a browser: it has one clipboard and one thread for all its windows,
 * and holds every new page and frame until each connected test has let it go on.
 */
import { execFile } from 'node:child_process'
import { chmod, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import puppeteer, { type Browser } from 'puppeteer-core'
import type { TestProject } from 'vitest/node'
import { SAMPLE_BYTES, TRANSCRIPT_RATE, WAV_HEADER, wavHeader } from '../common/voice/sound.ts'
import { findChromium } from '../scripts/chromium.mjs'
import { ownNode } from '../scripts/packages.mjs'
import { ROOT } from '../scripts/run.mjs'
import { isInterfaceBuilt } from '../scripts/setup.mjs'
import { PATIENCE } from './patience.ts'

declare module 'vitest' {
  interface ProvidedContext {
    /** Answers with the address by which a worker's browser is driven, and with the interface's folder. */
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
  // No process is kept ready for a context's next page, which hardly ever comes.
  '--disable-features=SpareRendererForSitePerProcess',
]

/**
 * A microphone for pages that may use it: it says one sentence, pauses for five seconds, and begins again.
 */
async function microphoneFlags(folder: string): Promise<string[]> {
  const speech = await readFile(join(ROOT, 'test', 'fakes', 'speech.wav'))
  const pause = Buffer.alloc(5 * TRANSCRIPT_RATE * SAMPLE_BYTES)
  const samples = Buffer.concat([speech.subarray(WAV_HEADER), pause])
  const file = join(folder, 'microphone.wav')
  await writeFile(file, [wavHeader(TRANSCRIPT_RATE, samples.length), samples])
  return [
    '--use-fake-device-for-media-stream',
    `--use-file-for-fake-audio-capture=${file}`,
    '--disable-features=AudioServiceSandbox',
  ]
}

const launch = (flags: string[]) =>
  puppeteer.launch({
    executablePath: findChromium(),
    args: [...FLAGS, ...flags, ...(process.getuid?.() === 0 ? ['--no-sandbox'] : [])],
    timeout: PATIENCE,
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
  // Tests that give up their rights still read this folder.
  await chmod(folder, 0o755)
  // The test processes inherit the folder: even a test that was cut short leaves nothing behind.
  process.env.TMPDIR = folder
  process.env.LC_ALL = 'C.UTF-8'
  const microphone = await microphoneFlags(folder)
  const browsers: Record<string, Promise<Browser>> = {}
  let dist: Promise<string> | undefined
  const door = createServer(async (req, res) => {
    try {
      const [, what, worker] = req.url!.split('/')
      if (what === 'interface') res.end(await (dist ??= builtInterface(folder)))
      else res.end((await (browsers[worker] ??= launch(microphone))).wsEndpoint())
    } catch (error) {
      res.writeHead(500).end(String(error))
    }
  })
  await new Promise<void>((resolve) => door.listen(0, '127.0.0.1', resolve))
  project.provide('sharedDoor', `http://127.0.0.1:${(door.address() as AddressInfo).port}`)
  return async () => {
    door.close()
    await Promise.allSettled(Object.values(browsers).map(async (browser) => (await browser).close()))
    await rm(folder, { recursive: true, force: true, maxRetries: 3 })
  }
}
