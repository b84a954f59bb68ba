import { BLANK_PAGE, hostOfUrl, NOBODY } from '../../common/browser.ts'
import { errorText } from '../../common/errors.ts'
import { baseName } from '../../common/files.ts'
import type { PageDialog, WebView } from '../desktop/web-view.ts'
import { CLOSED_ADDRESS } from './address.ts'
import type { BrowserTab } from './tab.ts'

/** A page that asks in a loop fills no reply. */
const MOST_REMARKS = 5
const MESSAGE_SHOWN = 300

export const UNSAVED =
  'The page was not left: it says that something there is not saved yet. Save it first, or do the same once more to leave all the same.'

/** How the person gives a site the name and password that it asks for before it shows any page. */
export const signInAdvice = ({ browser }: BrowserTab): string =>
  browser.views.embedded
    ? 'This site wants a name and a password, which only the user can give: ask them to press "Take Over" in the Browser panel, reload the page there and sign in.'
    : 'This site wants a name and a password. The user gives them in the Browser panel, by opening https://name:password@its.address there.'

const POPUP = /^(https?|blob):/i
/** No other program is meant by these. */
const ENGINES_OWN = /^(file|javascript|chrome.*|devtools|view-source|filesystem):$/

/** Answers what a page wants beyond its own rectangle. */
export function answerPage(tab: BrowserTab, view: WebView): void {
  const { browser } = tab
  view.on('dialog', (dialog) => answerDialog(tab, dialog))
  view.on('popup', (url, isPrivate) => openPopup(tab, view, url, isPrivate))
  view.on('opened', (view) => keepPopup(tab, view))
  view.on('link', (url) => void handOver(tab, view, url).catch((error) => tell(tab, errorText(error))))
  view.on('download', async (name, saved) => tellDownload(await placeOfDownload(tab, view), name, saved))
  view.on('signIn', () => tellHindrance(tab, signInAdvice(tab)))
  view.on('refused', () => tellHindrance(tab, CLOSED_ADDRESS))
  view.on('pressed', () => {
    browser.touch()
    tab.markDriven(false)
    browser.panel.noteEntered()
  })
  view.on('scrolled', () => browser.touch())
  view.on('leave', () => view.hasKeyboard() && browser.panel.leave())
  view.on('quit', () => view.hasKeyboard() && browser.app.bridge?.quit?.())
}

/** It belongs to whoever works in the page that opened it. */
function keepPopup(tab: BrowserTab, view: WebView): void {
  const { browser, identity } = tab
  const owner = tab.takeover ? null : tab.owner
  const background = browser.active !== tab.id
  const id = browser.newTab(undefined, owner, { identity, opener: tab, view, background })
  if (tab.isUnattended) browser.tab(id).markDriven()
}

/** Tells the driver with its next reply, else the person. */
export function tell(tab: BrowserTab, sentence: string): void {
  const text = tab.secrets.hide(sentence)
  if (!tab.isUnattended) tab.browser.app.events.emit('toast', { text })
  else if (tab.remarks.length < MOST_REMARKS && !tab.remarks.includes(text)) tab.remarks.push(text)
}

function tellHindrance(tab: BrowserTab, sentence: string): void {
  tab.hindrance = sentence
  tell(tab, sentence)
}

/** A window that was opened for a file alone has nothing to show: it goes, and the page behind it tells of the file. */
async function placeOfDownload(tab: BrowserTab, view: WebView): Promise<BrowserTab> {
  const { browser, opener } = tab
  if (!opener || !browser.tabs.has(opener.id) || POPUP.test(view.state.url)) return tab
  const isEmpty = await view.runApart<boolean>('!document.body?.hasChildNodes()').catch(() => false)
  if (!isEmpty) return tab
  browser.closeTab(tab.id)
  return opener
}

/** Where the name is taken, the file gets another: only its path leads to it. */
async function tellDownload(tab: BrowserTab, name: string, saved: Promise<string>): Promise<void> {
  const begun = `The page is saving "${name}" to the Downloads folder.`
  const later = `${begun} Its path is told once it is there: look again with browser_wait.`
  tell(tab, tab.isUnattended ? later : begun)
  const outcome = await saved.then(
    (path) => (tab.isUnattended || baseName(path) !== name ? `The page has saved ${path}` : ''),
    (error) => `"${name}" was not saved: ${errorText(error)}`,
  )
  const unread = tab.remarks.indexOf(later)
  if (unread >= 0) tab.remarks.splice(unread, 1)
  if (outcome) tell(tab, outcome)
}

export function answerDialog(tab: BrowserTab, dialog: PageDialog): void {
  const { type, answer, over } = dialog
  const message = tab.secrets.hide(dialog.message).slice(0, MESSAGE_SHOWN)
  if (!tab.isUnattended) {
    if (tab.browser.views.embedded) {
      // The press that led away went to a button of the panel; Enter and Escape are meant for the question.
      if (type === 'beforeunload' && tab.browser.panel.shows(tab.view)) tab.browser.panel.setKeyboard(true)
      return
    }
    // A picture of a page shows none of its dialogs.
    const question = `${hostOfUrl(tab.page.url) || 'The page'} says: ${message || 'Leave this page?'}`
    void tab.askPerson(question, { allow: 'OK', deny: 'Cancel' }, over).then(answer)
  } else if (type === 'beforeunload') {
    answerLeaving(tab, answer)
  } else if (type !== 'alert' && tab.okTo && says(message, tab.okTo)) {
    answer(true)
    tell(tab, `The page asked "${message}", and got OK.`)
  } else {
    answer(false)
    const kind = `${type === 'alert' ? 'an' : 'a'} ${type} dialog`
    const advice = type === 'alert' ? '' : ` To answer it with OK, click again with say_ok_to.`
    tell(tab, `The page showed ${kind}, which was dismissed: "${message}".${advice}`)
  }
}

/** Models repeat a question with other marks and blanks. */
function says(message: string, wanted: string): boolean {
  const [asked, named] = [message, wanted].map((text) =>
    text
      .toLowerCase()
      .replace(/[^\p{L}\p{N}]+/gu, ' ')
      .trim(),
  )
  return !!named && asked.includes(named)
}

/** The first time the page stays; a driver that goes on wants to leave. */
function answerLeaving(tab: BrowserTab, answer: (accept: boolean) => void): void {
  const { url } = tab.page
  const isSure = tab.stayedAt === url
  tab.stayedAt = isSure ? '' : url
  answer(isSure)
  if (isSure) tell(tab, 'The page was left with what was not saved there.')
  else tellHindrance(tab, UNSAVED)
}

/** A driver keeps track of one page; the person gets a tab, as in any browser. */
function openPopup(tab: BrowserTab, view: WebView, url: string, isPrivate: boolean): void {
  // No page can ask for an empty tab, or a private one: the person has.
  const isPersons = url === BLANK_PAGE || isPrivate || (POPUP.test(url) && !tab.owner && !tab.isUnattended)
  if (isPersons) tab.browser.newTab(url, null, { identity: isPrivate ? NOBODY : tab.identity })
  else if (POPUP.test(url)) view.load(url).catch(() => {})
}

async function handOver(tab: BrowserTab, view: WebView, address: string): Promise<void> {
  const url = URL.parse(address)
  if (!url || ENGINES_OWN.test(url.protocol)) return
  if (tab.owner || tab.isUnattended)
    return tell(tab, `A "${url.protocol}" link into another program was not followed.`)
  const { origin } = new URL(view.state.url)
  if (await tab.permissions.mayHandOver(origin, url)) await tab.browser.shell.desktop.open(url.href)
}
