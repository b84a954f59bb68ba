import { once } from 'node:events'
import { BLANK_PAGE } from '../../common/browser.ts'
import { errorText } from '../../common/errors.ts'
import { withTimeout } from '../../common/time.ts'
import type { HistoryStep, PagePlace } from '../../core/browser/browser.ts'
import type { WebView } from '../desktop/web-view.ts'
import { placeOf, settle, takeTurn, type Who, withAnswers } from './actions.ts'
import { CLOSED_ADDRESS, gateOf, normalizeUrl, withoutHttps } from './address.ts'
import { loadFailure, speaksNoHttps } from './load-failure.ts'
import { signInAdvice, UNSAVED } from './page-wishes.ts'
import type { BrowserTab } from './tab.ts'
import { leaveText } from './typing.ts'

/** How long a page may respond before it is read again. */
const AFTER = { load: 600, history: 400 }
/** How long a load is waited for. */
const LOAD = { page: 30_000, history: 10_000 }
/** A page that has not asked by then can ask nothing. */
const FROZEN = 2000

async function beforeGoing(tab: BrowserTab, who: Who): Promise<WebView> {
  await takeTurn(tab, who)
  if (!who.byPerson) await leaveText(tab)
  const view = await tab.opened
  await view.thaw()
  tab.hindrance = ''
  return view
}

export async function navigate(tab: BrowserTab, typed: string, who: Who) {
  const url = normalizeUrl(typed)
  if (!(await gateOf(tab.browser.app).mayOpen(url))) throw new Error(CLOSED_ADDRESS)
  const view = await beforeGoing(tab, who)
  const from = view.state.url
  const go = async () => {
    await load(view, url, typed).catch((error) => {
      failIfHindered(tab, signInAdvice(tab))
      throw error
    })
    if (who.byPerson) return
    await tab.ready(LOAD.page)
    await tab.pause(AFTER.load)
  }
  const loaded = who.byPerson ? go() : withAnswers(tab, go)
  await Promise.race([loaded, once(AbortSignal.timeout(LOAD.page), 'abort')])
  failIfHindered(tab, UNSAVED)
  if (who.byPerson) return { tabId: tab.id, ...placeOf(tab) }
  if (view.state.url === from) failIfHindered(tab, CLOSED_ADDRESS)
  return { tabId: tab.id, ...placeOf(tab) }
}

async function load(view: WebView, url: string, typed: string): Promise<void> {
  const fail = (error: unknown) => {
    throw new Error(loadFailure(errorText(error)))
  }
  await view.load(url).catch((error) => {
    const plain = speaksNoHttps(errorText(error)) && withoutHttps(typed)
    return plain ? view.load(plain).catch(() => fail(error)) : fail(error)
  })
}

export async function history(tab: BrowserTab, step: HistoryStep, who: Who): Promise<PagePlace> {
  const view = await beforeGoing(tab, who)
  const go = async () => {
    await view.go(step)
    if (!who.byPerson) await settle(tab, AFTER.history, LOAD.history)
  }
  await (who.byPerson ? go() : withAnswers(tab, go))
  failIfHindered(tab, UNSAVED)
  return placeOf(tab)
}

/** Gives back as soon as the tab is closed, or its page has asked the person whether it may go. */
export async function leave(tab: BrowserTab, { byPerson }: Who): Promise<void> {
  const { browser, view, owner, takeover } = tab
  const close = () => browser.closeTab(tab.id)
  const showQuestion = () => {
    browser.switchTo(tab.id)
    browser.panel.setKeyboard(true)
  }
  // What a chat or an agent has written in a tab of its own may go.
  if (!view || (owner && !takeover)) return close()
  tab.markDriven(!byPerson)
  tab.hindrance = ''
  if (byPerson && view.dialog?.type === 'beforeunload') return showQuestion()
  const asked = once(view, 'dialog').then(() => byPerson && showQuestion())
  // Pages ask only when another is to take their place.
  const left = view.load(BLANK_PAGE).then((hasLeft) => hasLeft && close())
  await withTimeout(byPerson ? Promise.race([asked, left]) : left, FROZEN).catch(close)
  failIfHindered(tab, UNSAVED)
}

/** What keeps the tab from going there is heard at once, and not again as a remark. */
function failIfHindered(tab: BrowserTab, sentence: string): void {
  if (tab.hindrance !== sentence) return
  const remark = tab.remarks.indexOf(sentence)
  if (remark >= 0) tab.remarks.splice(remark, 1)
  throw new Error(sentence)
}
