import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'

const REGISTRIES = join(import.meta.dirname, '../../src/registries')
const PANELS = readdirSync(REGISTRIES).flatMap((name) =>
  [...readFileSync(join(REGISTRIES, name), 'utf8').matchAll(/^panels\.(\w+) =/gm)].map(([, panel]) => panel),
)

/** Shows the chats, every panel with its first entry, and every tab of the settings. Gives what failed to draw. */
export async function tour(page: Page, chatIds: string[]): Promise<string[]> {
  await page.waitForSelector('.frame-titlebar, .fault')
  return page.evaluate(walk, PANELS, chatIds)
}

async function walk(panels: string[], chatIds: string[]): Promise<string[]> {
  const faults: string[] = []
  let place = 'start'
  const note = (error: any) => faults.push(`${place}: ${String(error?.stack ?? error).slice(0, 400)}`)
  console.error = note
  addEventListener('error', ({ error }) => error && note(error))
  addEventListener('unhandledrejection', ({ reason }) => reason instanceof TypeError && note(reason))

  // The store has no name outside the program, so it is looked for among what the page has loaded.
  const load = new Function('address', 'return import(address)')
  const scripts = performance
    .getEntriesByType('resource')
    .filter(({ name }) => /(start|contents)-.*js$/.test(name))
  const modules = await Promise.all(scripts.map(({ name }) => load(name)))
  const store = modules.flatMap(Object.values).find((one) => one?.getState?.().setUi)

  let requests = 0
  const { fetch } = window
  window.fetch = (...args) => {
    requests++
    return fetch(...args).finally(() => requests--)
  }
  async function visit(name: string, go: () => unknown) {
    place = name
    await go()
    do await new Promise((resolve) => setTimeout(resolve, 50))
    while (requests)
    const fault = document.querySelector('.fault, .fault-note')
    if (fault) note(`something in .${fault.parentElement?.closest('[class]')?.className} could not be shown`)
  }
  const all = (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)]
  const { setUi, openChat, agents } = store.getState()
  await visit('start', () => {})
  for (const right of panels) {
    await visit(right, () => setUi({ right }))
    await visit(`an entry of ${right}`, () =>
      all('.frame-panel :is(button.row, .schedules-chip)')[0]?.click(),
    )
  }
  for (const agentId of [...agents.keys()].slice(0, 3))
    await visit('an agent', () => setUi({ right: 'agents', agentId }))
  await visit('decks', () => setUi({ right: null, decks: true }))
  await visit('settings', () => setUi({ decks: false, settings: true }))
  for (const tab of all('.settings nav button')) await visit(tab.textContent, () => tab.click())
  setUi({ settings: false })
  for (const id of chatIds) await visit('a chat', () => openChat(id).catch(() => {}))
  return faults
}
