import { stat } from 'node:fs/promises'
import type { PageInput } from '../../common/browser.ts'
import { uid } from '../../common/ids.ts'
import { sleep, withTimeout } from '../../common/time.ts'
import type { InputOptions, InTab, PageFile, PagePlace } from '../../core/browser/browser.ts'
import { isClosedToEngine } from './address.ts'
import { keyInput } from './keys.ts'
import type { Numbered } from './numbers.ts'
import { keepListsShut, placeOfUpload, scrollPage, uploadField } from './page/act.js'
import { endWatch, watchForms } from './page/forms.js'
import { nameElement } from './page/read.js'
import { tell } from './page-wishes.ts'
import { largestFrame } from './reading.ts'
import { BLANK_TAB, type BrowserTab, PAGE_WORLD } from './tab.ts'

/** How long a page may respond after each action, before it is read again. */
const AFTER = { key: 400, scroll: 300, upload: 800 }

/** Milliseconds. Some pages ask for something all the time, and what has no answer for so long is only to hear of news. */
const ANSWERS = { longest: 2300, pause: 50, news: 10_000 }

const SCREENS = 0.8
/** For a card, which does not wait long for a page that is busy. */
const NAME = { ms: 2000, length: 90 }

const ASKED = 'the field for which the page has asked for a file'

export type Who = InTab & { byPerson?: boolean }

export const gone = (ref: number | undefined) => new Error(`Element [${ref}] is gone; take a new snapshot.`)

export const noField = (ref: number | undefined) =>
  new Error(`Element [${ref}] takes no text; choose a field.`)

/** What the number stood for when the caller last read the page. */
export function numbered(tab: BrowserTab, ref: number, { seenAt }: InTab): Numbered {
  if (tab.isBlank) throw new Error(BLANK_TAB)
  const element = tab.numbers.find(ref, seenAt)
  if (!element) throw gone(ref)
  return element
}

export async function nameOf(tab: BrowserTab, ref: number, options: InTab): Promise<string> {
  const element = numbered(tab, ref, options)
  const name = await tab.call<string>(nameElement, element, { ...element, ms: NAME.ms })
  return tab.secrets.hide(name).slice(0, NAME.length)
}

export const placeOf = ({ page: { url, title } }: BrowserTab): PagePlace => ({ url, title })

/** A chat or agent acts only in a tab that the person does not hold. */
export async function takeTurn(tab: BrowserTab, { signal, byPerson }: Who): Promise<void> {
  if (!byPerson) await tab.handedBack(signal)
  tab.markDriven(!byPerson)
}

export function send(tab: BrowserTab, ...inputs: PageInput[]): Promise<void> {
  // Whoever has done something else since does not insist on that click.
  tab.coveredClick = ''
  return tab.inPage(async (view) => {
    for (const input of inputs) {
      await view.input(input).catch((error) => {
        // The page may close itself at the last of them, as a popup does once something was chosen.
        if (!tab.life.signal.aborted || input !== inputs.at(-1)) throw error
      })
    }
  })
}

interface FormsSeen {
  wasHeld: boolean
  refused: string[]
}

/** For clicks and keys, which may send a form. Gives what the engine finds wrong in one that it does not send. */
export async function watchingForms(
  tab: BrowserTab,
  { formRefusal }: InputOptions,
  act: () => Promise<unknown>,
): Promise<string[]> {
  const watch = uid()
  const ms = tab.browser.jsTimeoutMs
  // A page that is just leaving has no form to send.
  const begun = tab.callEverywhere(watchForms, { watch, holds: !!formRefusal, ms })
  await (formRefusal ? begun : begun.catch(() => {}))
  await act()
  // A link may have led away from the page meanwhile.
  const seen = await tab.callEverywhere<FormsSeen>(endWatch, { watch }).catch(() => [])
  if (seen.some((forms) => forms?.wasHeld)) throw new Error(formRefusal)
  return seen.flatMap((forms) => forms?.refused ?? [])
}

export const tellRefused = (tab: BrowserTab, refused: string[]) =>
  refused.length && tell(tab, `The page did not send the form. ${refused.join('; ')}`)

/**
 * What a page is still fetching when it has just come, or because of a click or a key, belongs to it. Does what it is
 * given, which includes the usual time to respond, and waits for the answers.
 */
export async function withAnswers<T>(tab: BrowserTab, act: () => Promise<T>): Promise<T> {
  const view = await tab.opened
  const watch = view.watchAnswers()
  // A page that is frozen asks for nothing.
  const answers = await withTimeout(watch, ANSWERS.longest).catch(() => null)
  if (!answers) watch.then((late) => late.end()).catch(() => {})
  try {
    const done = await act()
    const end = Date.now() + ANSWERS.longest
    while (answers?.areDue && Date.now() < end && !tab.life.signal.aborted) await sleep(ANSWERS.pause)
    return done
  } finally {
    void answers?.end(() => tab.pause(ANSWERS.news))
  }
}

export async function settle(tab: BrowserTab, pause: number, load: number): Promise<void> {
  await tab.pause(pause)
  if (!tab.life.signal.aborted) await tab.ready(load)
}

export async function press(tab: BrowserTab, keys: string, options: InputOptions): Promise<PagePlace> {
  const key = keyInput(keys)
  tab.markDriven()
  // A page that is just leaving has no list to open.
  await tab.callEverywhere(keepListsShut).catch(() => {})
  await withAnswers(tab, async () => {
    tellRefused(tab, await watchingForms(tab, options, () => send(tab, key)))
    await tab.pause(AFTER.key)
  })
  return placeOf(tab)
}

export async function scroll(
  tab: BrowserTab,
  direction: string,
  amount: number | undefined,
  { ref, ...options }: InTab & { ref?: number },
): Promise<void> {
  const element = ref === undefined ? undefined : numbered(tab, ref, options)
  const way = { ...element, direction, screens: amount || SCREENS }
  const frame = largestFrame(await tab.inPage((view) => view.frames()))
  const hasMoved = await tab.call<boolean | null>(scrollPage, way, element)
  if (hasMoved === null) throw gone(ref)
  if (frame && !hasMoved && !element) await tab.call(scrollPage, way, { frameId: frame.id })
  await tab.pause(AFTER.scroll)
}

async function checkFile({ browser }: BrowserTab, path: string): Promise<void> {
  if (await isClosedToEngine(browser.app, path)) throw new Error(`${path} is kept by Brennic AI for itself.`)
  if (!(await stat(path).catch(() => null))?.isFile()) throw new Error(`There is no file at ${path}.`)
}

export async function uploadFile(
  tab: BrowserTab,
  ref: number | undefined,
  file: string | PageFile,
  options: InTab,
): Promise<string> {
  if (typeof file === 'string') await checkFile(tab, file)
  const element = ref === undefined ? undefined : numbered(tab, ref, options)
  const attach = (isNear: boolean) => {
    const field = `${PAGE_WORLD}; (${uploadField})(${JSON.stringify({ ...element, isNear })})`
    return tab.inPage((view) => view.attach(field, file, element?.frameId))
  }
  const isMeant = element && (await attach(false))
  const isAskedFor = !isMeant && (await tab.inPage((view) => view.giveAskedFile(file)))
  if (!isMeant && !isAskedFor && !(await attach(true))) {
    throw new Error(
      `No file upload field on this page yet. Click the site's upload or "Select from computer" button first, then try again.`,
    )
  }
  const place = isAskedFor ? ASKED : await tab.call<string>(placeOfUpload, {}, element).catch(() => '')
  await tab.pause(AFTER.upload)
  return tab.secrets.hide(place)
}
