import { once } from 'node:events'
import { stat } from 'node:fs/promises'
import type { PageInput } from '../../common/browser.ts'
import type { HistoryStep, InputOptions, InTab, PagePlace, TypeOptions } from '../../core/browser/browser.ts'
import { CLOSED_ADDRESS, gateOf, isClosedToEngine, normalizeUrl } from './address.ts'
import { keyInput } from './keys.ts'
import {
  chooseOption,
  focusField,
  holdForms,
  keepListsShut,
  pointAt,
  releaseForms,
  scrollPage,
  setDate,
  uploadField,
} from './page-scripts.js'
import type { BrowserTab } from './tab.ts'

/** How long a page may respond after each action, before it is read again. */
const AFTER = {
  load: 600,
  history: 400,
  scrollTo: 120,
  click: 700,
  type: 300,
  key: 400,
  scroll: 300,
  upload: 800,
}
/** How long a load is waited for. */
const LOAD = { page: 30_000, history: 10_000, click: 8000 }

const SCREENS = 0.8

/** How each kind of field wants its value written. */
const DATES: Record<string, string> = {
  date: '2026-12-24',
  time: '14:30',
  'datetime-local': '2026-12-24T14:30',
  month: '2026-12',
  week: '2026-W52',
}

type Who = InTab & { byPerson?: boolean }

const gone = (ref: number | undefined) => new Error(`Element [${ref}] is gone; take a new snapshot.`)
const placeOf = ({ page: { url, title } }: BrowserTab): PagePlace => ({ url, title })

/** A chat or agent acts only in a tab that the person does not hold. */
async function takeTurn(tab: BrowserTab, { signal, byPerson }: Who): Promise<void> {
  if (!byPerson) await tab.handedBack(signal)
  tab.markDriven(!byPerson)
}

const send = (tab: BrowserTab, ...inputs: PageInput[]) =>
  tab.inPage(async (view) => {
    for (const input of inputs) await view.input(input)
  })

/** For clicks and keys, which may send a form. */
async function sendUnlessForm(tab: BrowserTab, { formRefusal }: InputOptions, ...inputs: PageInput[]) {
  if (!formRefusal) return send(tab, ...inputs)
  await tab.call(holdForms, { ms: tab.browser.jsTimeoutMs })
  await send(tab, ...inputs)
  // A link may have led away from the page meanwhile.
  if (await tab.call<boolean>(releaseForms).catch(() => false)) throw new Error(formRefusal)
}

export async function navigate(tab: BrowserTab, typed: string, who: Who) {
  const url = normalizeUrl(typed)
  if (!(await gateOf(tab.browser.app).mayOpen(url))) throw new Error(CLOSED_ADDRESS)
  await takeTurn(tab, who)
  const view = await tab.opened
  await view.thaw()
  const { refusals } = tab
  const from = view.state.url
  const loaded = view.load(url).then(() => (who.byPerson ? undefined : tab.ready(LOAD.page)))
  await Promise.race([loaded, once(AbortSignal.timeout(LOAD.page), 'abort')])
  if (who.byPerson) return { tabId: tab.id, ...placeOf(tab) }
  if (tab.refusals > refusals && view.state.url === from) throw new Error(CLOSED_ADDRESS)
  await tab.pause(AFTER.load)
  return { tabId: tab.id, ...placeOf(tab) }
}

export async function history(tab: BrowserTab, step: HistoryStep, who: Who): Promise<PagePlace> {
  await takeTurn(tab, who)
  const view = await tab.opened
  await view.thaw()
  await view.go(step)
  if (!who.byPerson) await settle(tab, AFTER.history, LOAD.history)
  return placeOf(tab)
}

async function settle(tab: BrowserTab, pause: number, load: number): Promise<void> {
  await tab.pause(pause)
  await tab.ready(load)
}

export async function click(
  tab: BrowserTab,
  ref: number,
  options: InputOptions & { double?: boolean; right?: boolean },
) {
  const find = async () =>
    (await tab.call<{ x: number; y: number } | null>(pointAt, { ref })) ?? Promise.reject(gone(ref))
  let point: { x: number; y: number }
  do {
    await takeTurn(tab, options)
    await find()
    // Scrolling may move things, such as a header that sticks.
    await tab.pause(AFTER.scrollTo)
    point = await find()
  } while (tab.takeover)
  const button = options.right ? 'right' : 'left'
  const clicks = (options.double ? [1, 2] : [1]).flatMap((count) =>
    (['press', 'release'] as const).map((type): PageInput => ({ type, ...point, button, count })),
  )
  await sendUnlessForm(tab, options, { type: 'move', ...point }, ...clicks)
  await settle(tab, AFTER.click, LOAD.click)
  return placeOf(tab)
}

export async function type(tab: BrowserTab, ref: number | undefined, text: string, options: TypeOptions) {
  const { clear = true, submit, secret } = options
  await takeTurn(tab, options)
  if (secret) tab.secrets.add(text)
  const field = await tab.call<'gone' | 'no field' | 'ready'>(focusField, { ref, clear, secret })
  if (field === 'gone') throw gone(ref)
  if (field === 'no field')
    throw new Error(`Element [${ref}] takes no text; choose a field from a new snapshot.`)
  if (text && !(await typeDate(tab, text))) await send(tab, { type: 'text', text })
  if (submit) await press(tab, 'enter', options)
  await tab.pause(AFTER.type)
  return placeOf(tab)
}

/** False when the focused field is none for a date or a time. */
async function typeDate(tab: BrowserTab, text: string): Promise<boolean> {
  const date = await tab.call<{ type: string; isSet: boolean } | null>(setDate, { text })
  if (date && !date.isSet)
    throw new Error(`The field takes only a ${date.type} such as ${DATES[date.type]}, so it is empty now.`)
  return !!date
}

export async function select(tab: BrowserTab, ref: number, value: string): Promise<{ selected: string }> {
  const selected = await tab.call<string | null>(chooseOption, { ref, value })
  if (selected === null) throw new Error(`Could not choose "${value}" in [${ref}].`)
  return { selected: tab.secrets.hide(selected) }
}

export async function press(tab: BrowserTab, keys: string, options: InputOptions): Promise<PagePlace> {
  const key = keyInput(keys)
  tab.markDriven()
  // A page that is just leaving has no list to open.
  await tab.call(keepListsShut).catch(() => {})
  await sendUnlessForm(tab, options, key)
  await tab.pause(AFTER.key)
  return placeOf(tab)
}

export async function scroll(tab: BrowserTab, direction: string, amount?: number): Promise<void> {
  await tab.call(scrollPage, { direction, screens: amount || SCREENS })
  await tab.pause(AFTER.scroll)
}

export async function uploadFile(tab: BrowserTab, ref: number | undefined, path: string): Promise<PagePlace> {
  if (await isClosedToEngine(tab.browser.app, path))
    throw new Error(`${path} is kept by Brennic AI for itself.`)
  if (!(await stat(path).catch(() => null))?.isFile()) throw new Error(`There is no file at ${path}.`)
  if (!(await tab.inPage((view) => view.attach(`(${uploadField})(${JSON.stringify({ ref })})`, path)))) {
    throw new Error(
      `No file upload field on this page yet. Click the site's upload or "Select from computer" button first, then try again.`,
    )
  }
  await tab.pause(AFTER.upload)
  return placeOf(tab)
}
