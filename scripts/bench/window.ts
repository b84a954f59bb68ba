/** The window for the benchmarks: the interface as it is now, in a browser and on a core of its own. */
import { join } from 'node:path'
import puppeteer, { type Page } from 'puppeteer-core'
import { build } from 'vite'
import type { App } from '../../common/app.ts'
import type { Chat } from '../../common/chats/chats.ts'
import type { ChatMessage } from '../../common/chats/messages.ts'
import { createApp } from '../../core/app.ts'
import { config } from '../../core/config.ts'
import { fakeBridge } from '../../test/fakes/bridge.ts'
import { type ModelServer, startModelServer } from '../../test/fakes/model-server.ts'
import { findChromium } from '../chromium.mjs'
import { freshFolder } from './surroundings.ts'

const ROOT = join(import.meta.dirname, '..', '..')
const MODEL = { provider: 'openrouter', id: 'stealth/crouton-alpha' } as const

export interface BenchWindow extends AsyncDisposable {
  app: App
  model: ModelServer
  page: Page
}

/** `fill` saves the chats that are there when the window opens. */
export async function openWindow(fill: (app: App) => void): Promise<BenchWindow> {
  await using parts = new AsyncDisposableStack()
  const dir = parts.use(await freshFolder()).path
  const distDir = join(dir, 'interface')
  await buildInterface(distDir)
  const model = await startModelServer()
  parts.defer(() => model.close())
  config.openrouterApi = model.url
  const app = await createApp({ dataDir: join(dir, 'data'), bridge: fakeBridge(), distDir, port: 0 })
  parts.defer(() => app.shutdown())
  app.store.setSecret('openrouterKey', 'bench')
  fill(app)
  const { page } = parts.use(await showPage(app.baseUrl, app.token))
  const all = parts.move()
  return { app, model, page, [Symbol.asyncDispose]: () => all.disposeAsync() }
}

export const buildInterface = (outDir: string) => build({ root: ROOT, logLevel: 'error', build: { outDir } })

/** The interface of a running core, in a browser of its own. */
export async function showPage(url: string, token: string): Promise<{ page: Page } & AsyncDisposable> {
  const browser = await puppeteer.launch({
    executablePath: findChromium(),
    args: ['--disable-gpu', ...(process.getuid?.() === 0 ? ['--no-sandbox'] : [])],
    defaultViewport: { width: 1440, height: 920 },
  })
  const page = await browser.newPage()
  await page.goto(`${url}/?t=${token}`)
  await page.waitForSelector('#composer')
  return { page, [Symbol.asyncDispose]: () => browser.close() }
}

export function addChat(app: App, title: string, messages: ChatMessage[] = []): Chat {
  const chat = Object.assign(app.store.createChat(MODEL), { title, messages })
  app.store.saveChat(chat, true)
  return chat
}

export const question = (id: string, text: string, createdAt = Date.now()): ChatMessage => ({
  id,
  role: 'user',
  text,
  attachments: [],
  createdAt,
})

export const answer = (id: string, text: string, createdAt = Date.now()): ChatMessage => ({
  id,
  role: 'assistant',
  parts: [{ type: 'text', text }],
  model: MODEL,
  createdAt,
  status: 'done',
})
