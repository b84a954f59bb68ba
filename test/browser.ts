/**
 * One Chromium for the whole test run. It starts when the first test asks for it; every page lives in a
 * context of its own, so tests share nothing but the process.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import puppeteer, { type Browser } from 'puppeteer-core'
import type { TestProject } from 'vitest/node'
import { findChromium } from '../scripts/chromium.mjs'

declare module 'vitest' {
  interface ProvidedContext {
    /** Answers with the address by which the shared browser is driven. */
    browserDoor: string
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

export default async function setup(project: TestProject) {
  let browser: Promise<Browser> | undefined
  const door = createServer(async (_req, res) => {
    try {
      browser ??= puppeteer.launch({
        executablePath: findChromium(),
        args: process.getuid?.() === 0 ? [...FLAGS, '--no-sandbox'] : FLAGS,
      })
      res.end((await browser).wsEndpoint())
    } catch (error) {
      res.writeHead(500).end(String(error))
    }
  })
  await new Promise<void>((resolve) => door.listen(0, '127.0.0.1', resolve))
  project.provide('browserDoor', `http://127.0.0.1:${(door.address() as AddressInfo).port}`)
  return async () => {
    door.close()
    await (await browser)?.close()
  }
}
