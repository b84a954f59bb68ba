import type { App } from '../../common/app.ts'
import { errorText } from '../../common/errors.ts'
import { paragraphs, truncate } from '../../common/text.ts'
import { HOUR, MINUTE } from '../../common/time.ts'
import type { ToolResult } from '../../common/tools.ts'
import type { RenderedPage, RenderOptions } from '../bridge.ts'
import { BROWSER_UA, config } from '../config.ts'
import { mayHaveOfficeText } from '../documents/office-kind.ts'
import { pdfText } from '../documents/pdf-text.ts'
import { OFFICE_TEXT } from '../documents/reader-tasks.ts'
import { readInWorker, TookTooLong } from '../system/reader.ts'
import { MAX_HTML, type WebBody } from './body.ts'
import { isBotCheck } from './bot-check.ts'
import { PAGE_TEXT } from './reader-tasks.ts'
import { leadsInCircles, refuseOwnAddress, request, type WebReply, withAdvice } from './request.ts'

const SETTLE_MS = 1500
/** Characters up to which a page counts as one that scripts have yet to draw. */
const THIN = 400
const MAX_SNIPPET = 2000
const FORBIDDEN = 403

const HEADERS = {
  'User-Agent': BROWSER_UA,
  'Accept-Language': 'en-US,en;q=0.9',
  Accept: 'text/html,application/xhtml+xml,application/json;q=0.9,*/*;q=0.8',
}

/** A swarm shares a page that may change at any time, but who looks again in ten minutes wants to see what is new. */
const CHANGING_MS = 5 * MINUTE

interface FetchedPage {
  result: ToolResult
  /** For how long the page may be remembered. */
  keptMs: number
}

/** What lies at an address, in at most `max` characters, or as a picture. */
export async function fetchPage(app: App, url: string, render: boolean, max: number): Promise<FetchedPage> {
  refuseOwnAddress(app, url)
  if (render) return { result: await renderedPage(app, url, max), keptMs: CHANGING_MS }

  const asked = request(app, url, { headers: HEADERS, timeoutMs: config.webPage.fetch })
  const reply = await asked.catch((error) => {
    if (!app.bridge.renderPage || !leadsInCircles(error)) throw error
  })
  if (!reply) return { result: await renderedPage(app, url, max), keptMs: CHANGING_MS }
  const wish = reply.headers.get('cache-control') ?? ''
  const keptMs = /no-store/i.test(wish) ? 0 : /no-cache/i.test(wish) ? CHANGING_MS : HOUR
  return { result: await readReply(app, url, reply, max), keptMs }
}

async function readReply(app: App, url: string, reply: WebReply, max: number): Promise<ToolResult> {
  const { status, body } = reply
  const { type } = body
  if (isPdf(body)) {
    const text = await readable(url, pdfText(await whole(body, url), { timeoutMs: config.webPage.read }))
    return withStatus(asResult({ title: `PDF: ${url}`, url, text }, max), status)
  }
  // A drawing in SVG is text; as a picture no model takes it.
  if (type.startsWith('image/') && !type.includes('svg')) return withStatus(await picture(body, url), status)

  // A file's first bytes tell more than a server that sends everything as HTML.
  const start = body.chunks[0] ?? NOTHING
  const isPacked = mayHaveOfficeText(start)
  if (/html/i.test(type) && !isPacked) return readPage(app, url, reply, max)
  const office = isPacked && (await officeFile(body, url))
  const found = office
    ? { title: `${office.kind.toUpperCase()}: ${url}`, url, text: office.text }
    : { title: `${url} (HTTP ${status}, ${type})`, url, text: await body.text() }
  return withStatus(asResult(found, max), status)
}

async function readPage(app: App, url: string, reply: WebReply, max: number): Promise<ToolResult> {
  const { status, url: end, body } = reply
  const page = await readHtml(await body.bytes(MAX_HTML), end, body.type)
  const isClosed = isBotCheck(page)
  const result = isClosed
    ? notLetIn(url)
    : withStatus(asResult({ ...page, url: end, how: `HTTP ${status}` }, max), status)
  // A browser may be let in where a plain request is not.
  const isRefused = isClosed || status === FORBIDDEN
  if ((page.text.length > THIN && !isRefused) || !app.bridge.renderPage) return result
  // The little that has been read is better than a failure.
  return renderedPage(app, url, max).catch((error) => (page.text ? result : Promise.reject(error)))
}

const NOTHING = new Uint8Array()

async function officeFile(body: WebBody, url: string) {
  const bytes = await whole(body, url)
  return readable(url, readInWorker(OFFICE_TEXT, bytes, { timeoutMs: config.webPage.read }))
}

/** A server's error page is handed on like any other, but nobody can cite it. */
const withStatus = (result: ToolResult, status = 0): ToolResult =>
  status < 400 ? result : { ...result, meta: { failedWith: status, sources: [] } }

async function renderedPage(app: App, url: string, max: number): Promise<ToolResult> {
  const page = await openPage(app, url, { waitMs: SETTLE_MS })
  const { title, written, text } = await readHtml(page.html, page.url)
  const found = { title: title || page.title, url: page.url, how: 'rendered', text: text || page.text }
  return isBotCheck(found) ? notLetIn(url) : withStatus(asResult({ ...found, written }, max), page.status)
}

/** Nothing of the page has been seen, so there is nothing to cite. */
const notLetIn = (url: string): ToolResult => ({
  text: `${url} shows only a check that keeps programs out, and nothing of its page. Use another source, or open it with browser_open, where the user can pass the check.`,
  meta: { failedWith: FORBIDDEN, sources: [] },
})

/** Opens a page in the hidden browser, which shows what scripts make of it. */
export async function openPage(app: App, url: string, options: RenderOptions): Promise<RenderedPage> {
  refuseOwnAddress(app, url)
  const { renderPage } = app.bridge
  if (!renderPage) throw new Error('The browser engine is only available inside the desktop app.')
  const page = await renderPage(url, options).catch((error) => {
    throw new Error(withAdvice(error))
  })
  refuseOwnAddress(app, page.url)
  if (page.url === 'about:blank')
    throw new Error(`${url} shows no page: it may be a file. Read it with web_fetch, without render.`)
  return page
}

interface Found {
  title: string
  url: string
  /** How a web page was had. */
  how?: string
  /** When, and by whom. */
  written?: string
  text: string
}

/** Citations rely on these first lines. */
function asResult({ title, url, how, written, text }: Found, max: number): ToolResult {
  const head = how ? `# ${title}\nURL: ${url} (${how})` : `# ${title}`
  const shown = paragraphs(written, truncate(text, max))
  const snippet = shown.trim().slice(0, MAX_SNIPPET)
  const source = { kind: 'web', title: title || url, url, snippet, seenAt: Date.now() }
  return { text: `${head}\n\n${shown}`, meta: { sources: [source] } }
}

async function picture(body: WebBody, url: string): Promise<ToolResult> {
  const data = Buffer.from(await whole(body, url)).toString('base64')
  const text = `Image at ${url} (${body.type}, ${body.size} bytes).`
  const source = { kind: 'web', title: url, url, snippet: text, seenAt: Date.now() }
  return { text, images: [{ mime: body.type.split(';')[0].trim(), data }], meta: { sources: [source] } }
}

const isPdf = ({ type, chunks: [start] }: WebBody) =>
  type.includes('application/pdf') || (start && Buffer.from(start.subarray(0, 5)).toString() === '%PDF-')

function whole(body: WebBody, url: string): Promise<Uint8Array> {
  if (body.cut)
    throw new Error(`${url} is larger than 50 MB. Use a smaller version of it, or another source.`)
  return body.bytes()
}

const readHtml = (html: string | Uint8Array, url: string, type?: string) =>
  readable(url, readInWorker(PAGE_TEXT, { html, type, url }, { timeoutMs: config.webPage.read }))

/** Turns what stopped the reader into a sentence for the model. */
async function readable<T>(url: string, work: Promise<T>): Promise<T> {
  try {
    return await work
  } catch (error) {
    const why =
      error instanceof TookTooLong ? ` within ${config.webPage.read / 1000} s.` : `: ${errorText(error)}`
    throw new Error(
      `${url} cannot be read${why} Use another source, or get its raw content with http_request.`,
    )
  }
}
