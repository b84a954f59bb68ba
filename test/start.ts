/**
 * The test bench: the real core on a fresh folder, with fakes in place of everything outside.
 *
 *     await using bench = await start()
 *     bench.model.reply('Hello.')
 *     const { id } = await bench.post('/api/chats')
 *     const answer = await bench.ask(id, 'Say hello')
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Browser, ElementHandle, Frame, Locator, Page } from 'puppeteer-core'
import { inject, onTestFinished } from 'vitest'
import type { App } from '../common/app.ts'
import type { Settings } from '../common/settings.ts'
import { truncate } from '../common/text.ts'
import type { ToolDefinition } from '../common/tools.ts'
import { createApp } from '../core/app.ts'
import { config } from '../core/config.ts'
import { Client } from './client.ts'
import { fakeBridge } from './fakes/bridge.ts'
import { type ModelServer, type Script, startModelServer } from './fakes/model-server.ts'
import type { ServerKind } from './fakes/server-kinds.ts'
import type { Traits } from './fakes/strict-server.ts'
import { PATIENCE } from './patience.ts'
import { drivesPage } from './retry.ts'

/** Milliseconds. */
const LOOK_EVERY = 30
/** Characters. */
const PAGE_SHOWN = 2000
/** Tokens. */
const LOCAL_WINDOW = 32_768

export interface StartOptions {
  /** A data folder that stays; without one the bench makes its own and removes it at the end. */
  dir?: string
  /** Tools beside the program's own: slow, failing and asking ones. */
  tools?: ToolDefinition[]
  settings?: Partial<Settings>
  /** Without a key the model router refuses; a test of just that says false. */
  signedIn?: boolean
  /** Looks for to-dos after every answer. Off unless asked for: that late request would blur every count of usage. */
  findsTodos?: boolean
  /** The local server's window in tokens. The usual one has no room for the tools that start studies. */
  localWindow?: number
  /**
   * What the local server or the router behaves like. By itself the one is a llama-server, and both refuse what
   * real ones do. Lenient ones take whatever they are sent: for odd models and replies that no real server has.
   */
  server?: ServerKind | Traits | 'lenient'
  /** What the models answer from the start on, where unfinished work in the data folder asks them at once. */
  answer?: Script
}

/** A folder that goes with the test. Made in a hook, it stays until somebody removes it, as a bench does. */
export async function freshFolder(): Promise<string> {
  const dir = await mkdtemp(join(tmpdir(), 'brennic-'))
  whenTestEnds(() => rm(dir, { recursive: true, force: true, maxRetries: 3 }))
  return dir
}

/**
 * Ends a thing also when the test was given up while it still runs. What came last ends first; a hook ends
 * its own.
 */
function whenTestEnds(end: () => Promise<void>): void {
  try {
    onTestFinished(end)
  } catch {}
}

export async function start(options: StartOptions = {}): Promise<Bench> {
  const dir = options.dir ?? (await freshFolder())
  const model = await startModelServer()
  const { server, localWindow = LOCAL_WINDOW, answer } = options
  if (answer) model.answer = answer
  if (server !== 'lenient') {
    model.behaveLike('router').behaveLike({ kind: 'llama-server', window: localWindow })
    if (server) model.behaveLike(server)
  }
  const bench = new Bench(dir, options, model)
  await bench.launch()
  whenTestEnds(() => bench[Symbol.asyncDispose]())
  return bench
}

export class Bench extends Client {
  dir: string
  options: StartOptions
  /** Plays the model router, the one local server and the local agent server. */
  model: ModelServer
  /** What the desktop was asked for. */
  bridge = fakeBridge()
  app!: App
  /** The folder of the built interface, from the first page on. */
  dist?: string
  #browser?: Browser
  #pages: Page[] = []
  #ended?: Promise<void>

  constructor(dir: string, options: StartOptions, model: ModelServer) {
    super()
    this.dir = dir
    this.options = options
    this.model = model
  }

  async launch(): Promise<void> {
    const { tools, settings, signedIn = true, findsTodos, localWindow = LOCAL_WINDOW } = this.options
    config.openrouterApi = this.model.routerUrl
    config.resumeDelay = 20
    // No test's password may land in the vault of whoever runs it.
    config.brenvaultRepo = join(this.dir, 'brenvault')
    this.app = await createApp({
      dataDir: this.dir,
      bridge: this.bridge,
      distDir: this.dist,
      port: 0,
      tools,
    })
    const { store } = this.app
    if (!findsTodos) this.app.extractTasks = async () => []
    if (signedIn) store.setSecret('openrouterKey', 'test-key')
    store.saveSettings({
      localServers: [{ id: 'fake', name: 'Fake server', url: this.model.url, context: localWindow }],
      hermes: { ...store.settings.hermes, baseUrl: this.model.url },
      ...settings,
    })
    await this.connect(this.app.baseUrl, this.app.token)
  }

  /** Ends the program as a person would. */
  async quit(): Promise<void> {
    this.disconnect()
    await this.app.shutdown()
    // This process lives on. A request that is tried again would reach the next test's router, and take its reply.
    this.app.store.getSecret = () => ''
  }

  /** Quits and starts again on the same folder. */
  async restart(): Promise<void> {
    await this.quit()
    await this.launch()
  }

  /** The interface, or another address of the core, in a browser context of its own. */
  async page(path = `/?t=${this.token}`): Promise<Page> {
    drivesPage()
    const { connect } = await import('puppeteer-core')
    this.app.distDir ??= this.dist = await shared('interface')
    this.#browser ??= await connect({
      browserWSEndpoint: await shared('browser'),
      defaultViewport: { width: 1440, height: 920 },
    })
    const context = await this.#browser.createBrowserContext()
    const page = await context.newPage()
    page.setDefaultTimeout(PATIENCE)
    // In a page it is always noon, so that no test runs over midnight, and a network is there.
    await page.emulateTimezone(`Etc/GMT${signed(new Date().getUTCHours() - 12)}`)
    await page.evaluateOnNewDocument(() => {
      Object.defineProperty(Navigator.prototype, 'onLine', { get: () => true })
    })
    lookOften(page.mainFrame())
    typeOver(page)
    this.#pages.push(page)
    await page.goto(new URL(path, this.url).href)
    return page
  }

  [Symbol.asyncDispose](): Promise<void> {
    return (this.#ended ??= this.#end())
  }

  async #end(): Promise<void> {
    for (const page of this.#pages) await page.browserContext().close()
    await this.#browser?.disconnect()
    await this.quit()
    await this.model.close()
    if (!this.options.dir) await rm(this.dir, { recursive: true, force: true, maxRetries: 3 })
  }
}

const signed = (hours: number) => (hours < 0 ? `${hours}` : `+${hours}`)

/**
 * By itself a wait for a text looks only when the page changes, and then may still see the text from before; a
 * wait for a condition looks when the page is drawn, which a window behind another never is.
 */
export function lookOften(frame: Frame): void {
  const { waitForSelector, waitForFunction } = frame
  frame.waitForSelector = async (selector, options) => {
    const worry = setTimeout(tellPage, PATIENCE / 4, frame, selector)
    const waiting = waitForSelector.call(frame, selector, { polling: LOOK_EVERY, ...options } as object)
    return (await waiting.finally(() => clearTimeout(worry))) as never
  }
  frame.waitForFunction = (condition: any, options, ...args: any[]) =>
    waitForFunction.call(frame, condition, { polling: LOOK_EVERY, ...options }, ...args) as never
}

const WRITTEN = 'textarea:enabled, input:is([type=text], [type=search], [type=number], :not([type])):enabled'

/**
 * By itself `fill` empties a field without telling the page, which then may still bring the old text back when it
 * draws. A person selects it, and types over it.
 */
function typeOver(page: Page): void {
  const { locator } = page
  page.locator = (selector: any) => {
    const place = locator.call(page, selector) as Locator<any>
    const { fill } = place
    place.fill = async (text, options) => {
      const field = (await place.waitHandle()) as ElementHandle<HTMLInputElement>
      const isSelected = await field.evaluate((field, written) => {
        if (!field.matches(written) || !field.value) return false
        field.select()
        return true
      }, WRITTEN)
      if (!isSelected) return fill.call(place, text, options)
      await (text ? field.type(`${text}`) : field.press('Backspace'))
    }
    return place as never
  }
}

/** The error of a wait in vain comes much later, and does not say what was there instead. */
async function tellPage(frame: Frame, selector: string): Promise<void> {
  // biome-ignore lint/performance/useDomNodeTextContent: as it is seen, line by line
  const text = await frame.evaluate(() => document.body.innerText).catch(String)
  console.warn(`Still waiting for ${selector}. The page says:\n${truncate(text, PAGE_SHOWN)}`)
}

/** What test files share: the address of this worker's browser, or the folder of the built interface. */
export async function shared(what: 'browser' | 'interface'): Promise<string> {
  if (what === 'browser') drivesPage()
  const reply = await fetch(`${inject('sharedDoor')}/${what}/${process.env.VITEST_POOL_ID}`)
  const text = await reply.text()
  if (!reply.ok) throw new Error(text)
  return text
}
