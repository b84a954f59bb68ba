import { BLANK_PAGE, hostOfUrl } from '../../common/browser.ts'
import { lines } from '../../common/text.ts'
import { sleep } from '../../common/time.ts'
import type { InTab, PageSnapshot } from '../../core/browser/browser.ts'
import type { PageFrame } from '../desktop/web-view.ts'
import { toJpeg } from '../services/jpeg.ts'
import { type Part, READINGS_KEPT } from './numbers.ts'
import { hasText, readDocument, writeNumbers } from './page/read.js'
import { coverSecrets, uncoverSecrets } from './page/secrets.js'
import { HIDDEN } from './secrets.ts'
import { BLANK_TAB, type BrowserTab } from './tab.ts'

/** What keeps a snapshot small enough for a model. */
const LIMITS = {
  elements: 350,
  /** Of each frame in view, also where the page itself has more than enough: it may be a question that lies over all. */
  inFrame: 40,
  name: 90,
  title: 40,
  value: 50,
  field: 9000,
  options: 12,
  text: 12_000,
  readings: READINGS_KEPT,
}

const LOAD_WAIT = 8000
/** Pages that scripts draw appear a moment after they have loaded. */
const EMPTY_READINGS = 17
const LOOK_AGAIN = 500

/** A page that is busy again keeps nobody waiting for this. */
const NUMBERS_TIME = 1000

const PICTURE = { quality: 80, widest: 1400, tries: 2, ms: 8000 }
const WAIT = { usual: 10_000, longest: 60_000, load: 2000, plain: 5000 }

const IN_CONTROL = 'User is in control — agent paused, screenshots off'
const NO_PICTURES =
  'Privacy note: screenshots are off while the user is in control. Press Hand back to resume screenshots.'
const PDF =
  'This is a PDF, which only the person can read here. Read it with web_fetch, or save it and read the file.'
const NOTHING_TO_READ =
  'Nothing to read on this page yet: it is still loading, or it draws everything as a picture. Use browser_wait for a few seconds and read it again; do not open it again.'

export type PageReading = Omit<PageSnapshot, 'tabId' | 'identity' | 'identityId'>

/** A document as it reads itself. */
interface DocumentReading extends Omit<PageReading, 'elements'> {
  /** A line for each, still without its number. */
  elements: string[]
  /** How many of them lie above what can be seen. */
  passed: number
  /** How many more there are. */
  unlisted: number
  /** There is more text than is given. */
  goesOn: boolean
  /** What waits beside the part that shows, such as the next slide, has a text, too. */
  goesOnBeside: boolean
  isPdf: boolean
  pictures: string[]
}

const MORE_TEXT = '[The text goes on: scroll down to read more.]'
const MORE_BESIDE =
  '[More waits beside what shows, such as the next slide: turn to it on the page to read it.]'
const unlistedNote = (count: number) =>
  `(${count} more elements are not listed: the list begins where the page stands, so scroll to them.)`

/** With `numbers`, actions find the elements by the numbers of this reading from now on. */
export async function readPage(
  tab: BrowserTab,
  { numbers = true, ms }: { numbers?: boolean; ms?: number } = {},
): Promise<PageReading> {
  const reading = numbers ? tab.numbers.begin() : undefined
  const frames = await tab.inPage((view) => view.frames(), ms)
  const options = { limits: LIMITS, reading, secrets: tab.secrets.forms, hidden: HIDDEN }
  const documents = await tab.callIn<DocumentReading>(frames, readDocument, options, ms)
  const { elements, numbered } = numberElements(documents, frames)
  if (reading) {
    const parts = frames.map(({ id: frameId }, index) => ({ frameId, ...numbered[index] }))
    tab.numbers.keep(reading, parts)
    await writeIntoPage(tab, reading, parts)
  }
  const { url, title } = documents[0]!
  return { url, title, elements, text: joinTexts(documents), ...scrollOf(frames, documents) }
}

async function writeIntoPage(tab: BrowserTab, reading: number, parts: Part[]): Promise<void> {
  let first = 1
  const written = parts.map(({ frameId, from, count }) => {
    const options = { reading, from, count, first }
    first += count
    return tab.call(writeNumbers, options, { frameId, ms: NUMBERS_TIME })
  })
  await Promise.allSettled(written)
}

/** Many a page is only the frame around another, which is scrolled in its place. */
export const largestFrame = ([, ...inner]: PageFrame[]): PageFrame | undefined =>
  inner.sort((one, other) => sizeOf(other) - sizeOf(one))[0]
const sizeOf = ({ area }: PageFrame) => area.width * area.height

function scrollOf(frames: PageFrame[], documents: Documents) {
  const inner = documents[frames.indexOf(largestFrame(frames)!)]
  const turns = (document: DocumentReading | undefined) => !!document && document.height > document.viewport
  const { scroll, height, viewport } = !turns(documents[0]) && turns(inner) ? inner! : documents[0]!
  return { scroll, height, viewport }
}

type Documents = (DocumentReading | undefined)[]

/** A line for each, and which of each document got a number. */
function numberElements(documents: Documents, frames: PageFrame[]) {
  const listing: string[] = []
  let [count, unlisted] = [0, 0]
  const numbered = documents.map((document, index) => {
    if (!document) return { from: 0, count: 0 }
    const { y, height } = frames[index].area
    const isInView = y < documents[0]!.viewport && y + height > 0
    const room = Math.max(LIMITS.elements - count, index && isInView ? LIMITS.inFrame : 0)
    const from = Math.min(document.passed, Math.max(0, document.elements.length - room))
    const listed = document.elements.slice(from, from + room)
    if (index && listed.length) listing.push(`In a frame of ${hostOfUrl(document.url) || 'the page'}:`)
    listing.push(...listed.map((line) => `[${++count}] ${line}`))
    unlisted += document.unlisted + document.elements.length - listed.length
    return { from, count: listed.length }
  })
  if (unlisted) listing.push(unlistedNote(unlisted))
  return { elements: listing.join('\n'), numbered }
}

function joinTexts(documents: Documents): string {
  if (documents[0]!.isPdf) return PDF
  const [own, ...inner] = documents.map((document) => document?.text ?? '')
  const text = [own, ...inner.map((text) => text.trim()).filter(Boolean)].join('\n\n')
  if (!text.trim()) return ''
  const pictures = documents.flatMap((document) => document?.pictures ?? [])
  const isCut = documents[0]!.goesOn || text.length > LIMITS.text
  const notes = lines(
    isCut && MORE_TEXT,
    documents.some((document) => document?.goesOnBeside) && MORE_BESIDE,
    pictures.length > 0 && `[Large pictures in view: ${pictures.join(', ')}]`,
  )
  return notes ? `${text.slice(0, LIMITS.text - notes.length - 1)}\n${notes}` : text
}

export async function snapshot(tab: BrowserTab): Promise<PageSnapshot> {
  const page = await readWhenDrawn(tab)
  return { tabId: tab.id, identity: tab.identity.name, identityId: tab.identity.id, ...page }
}

async function readWhenDrawn(tab: BrowserTab): Promise<PageReading> {
  const unread = (text: string, { url, title } = tab.page as { url: string; title: string }) => ({
    url,
    title,
    elements: '',
    text,
    scroll: 0,
    height: 0,
    viewport: 0,
  })
  if (!tab.takeover) await tab.ready(LOAD_WAIT)
  for (let readings = 1; !tab.takeover; readings++) {
    if (tab.isBlank) return unread(BLANK_TAB, { url: BLANK_PAGE, title: 'Empty tab' })
    const page = await readPage(tab).catch((error) => readNext(tab, error))
    if (page.elements || page.text.trim()) return page
    if (readings === EMPTY_READINGS) return { ...page, text: NOTHING_TO_READ }
    await tab.pause(LOOK_AGAIN)
  }
  return unread(IN_CONTROL)
}

/** A page that moved on while it was read has left another in its place. */
async function readNext(tab: BrowserTab, error: Error): Promise<PageReading> {
  if (!/context|navigated/i.test(error.message)) throw error
  await tab.ready(LOAD_WAIT)
  return readPage(tab)
}

export async function screenshot(tab: BrowserTab, { atOnce = false } = {}) {
  if (!atOnce && !tab.takeover) await tab.ready(LOAD_WAIT)
  for (let tries = 1; !tab.takeover; tries++) {
    if (tab.isBlank) throw new Error(BLANK_TAB)
    const picture = await tab.pictures.run(() => pictureWithoutSecrets(tab)).catch(() => undefined)
    if (tab.takeover) break
    const { url, title } = tab.page
    if (picture) return { ...(await toJpeg(picture, PICTURE.quality, PICTURE.widest)), url, title }
    if (atOnce || tries === PICTURE.tries) {
      throw new Error('The page could not be pictured right now. Use browser_snapshot to read it instead.')
    }
    await tab.pause(LOOK_AGAIN)
  }
  throw new Error(NO_PICTURES)
}

async function pictureWithoutSecrets(tab: BrowserTab): Promise<Buffer | undefined> {
  const ms = Math.min(PICTURE.ms, tab.browser.jsTimeoutMs)
  await tab.callEverywhere(coverSecrets, { secrets: tab.secrets.forms }, ms)
  const picture = await tab.inPage((view) => view.picture(), ms).catch(() => undefined)
  // A page that came meanwhile was never covered.
  const [isCovered] = await tab.callEverywhere<boolean>(uncoverSecrets, {}, ms)
  return isCovered ? picture : undefined
}

export async function waitFor(
  tab: BrowserTab,
  { text, ms = WAIT.usual, signal }: InTab & { text?: string; ms?: number },
) {
  for (
    const end = Date.now() + Math.min(ms, WAIT.longest);
    Date.now() < end;
    await sleep(LOOK_AGAIN, signal)
  ) {
    await tab.ready(WAIT.load)
    if (!text) await sleep(Math.min(ms, WAIT.plain), signal)
    if (!text || (!tab.takeover && (await isShown(tab, text)))) return { found: true }
  }
  return { found: false }
}

async function isShown(tab: BrowserTab, text: string): Promise<boolean> {
  const wanted = { text, secrets: tab.secrets.forms }
  const found = await tab.callEverywhere<boolean>(hasText, wanted).catch((): boolean[] => [])
  return found.includes(true)
}

/** In a block, so that the page keeps its own names, and a later script may use the same again. */
export const evaluate = async (tab: BrowserTab, code: string) =>
  tab.secrets.hideIn(await tab.inPage((view) => view.run(`{\n${code}\n}`)))
