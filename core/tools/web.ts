import { plainRows } from '../../common/plain-rows.ts'
import { isRecord } from '../../common/records.ts'
import { hideSecretValues } from '../../common/secrets.ts'
import { oneLine, paragraphs, truncate } from '../../common/text.ts'
import { MINUTE } from '../../common/time.ts'
import type { ToolArgs } from '../../common/tools.ts'
import { BROWSER_UA } from '../config.ts'
import { isNearby } from '../system/addresses.ts'
import { fetchWeb } from '../web/fetch.ts'
import { openPage } from '../web/fetch-page.ts'
import { refuseOwnAddress, request } from '../web/request.ts'
import { searchWeb } from '../web/search.ts'
import { fields, flag, ofGroup, optionalText, text, whole, wholeArgument } from './arguments.ts'

const MAX_HITS = 20
const USUAL_HITS = 8

const CHARS = { usual: 40_000, least: 1000, most: 400_000 }

const WIDTH = { least: 320, usual: 1280, most: 3840 }
const SETTLE_MS = 2000

const REQUEST_MS = 60_000
const MAX_HEADERS = 30
const MAX_BODY_CHARS = 60_000

const methodOf = ({ method }: ToolArgs) => optionalText(method || 'GET').toUpperCase()
/** Models write JSON as a record, too. */
const bodyOf = ({ body }: ToolArgs) =>
  typeof body === 'object' && body ? JSON.stringify(body) : optionalText(body)
const requestLabel = (args: ToolArgs) => `${methodOf(args)} ${optionalText(args.url)}`

function addressOf({ url }: ToolArgs): string {
  const text = optionalText(url).trim()
  if (!text) throw new Error('url is missing. Give the address of a page, or find one with web_search.')
  if (/^https?:\/\//i.test(text)) return text
  if (/^[a-z][a-z\d+.-]*:\/\//i.test(text))
    throw new Error('Only http and https addresses can be reached. A file on this PC is read with read_file.')
  // What runs on this PC or in its network has no certificate.
  return `${isNearby(`http://${text}`) ? 'http' : 'https'}://${text}`
}

function headersOf({ headers }: ToolArgs): Headers {
  if (headers && !isRecord(headers)) throw new Error('headers is a record, such as {"Accept": "text/csv"}.')
  const all = new Headers({ 'User-Agent': BROWSER_UA })
  for (const [name, value] of Object.entries(headers || {})) all.set(name, optionalText(value))
  return all
}

export const webTools = ofGroup('web', [
  {
    name: 'web_search',
    risk: 'web',
    description:
      'Search the web from this PC (free). Returns titles, URLs and snippets. Follow up with web_fetch to read pages.',
    parameters: fields(['query'], {
      query: text('Search query'),
      max_results: whole('How many results (1-20, default 8)'),
    }),
    label: ({ query }) => `Search: ${optionalText(query)}`,
    // With thousands of agents a search may stand in line for long.
    timeoutMs: 30 * MINUTE,
    async run(args, { app, signal }) {
      const query = optionalText(args.query)
      // Engines find nothing for no words, and the model would tell that as the answer.
      if (!query.trim()) throw new Error('"query" is missing; give the words to search for.')
      return searchWeb(app, query, wholeArgument(args.max_results, USUAL_HITS, 1, MAX_HITS), signal)
    },
  },
  {
    name: 'web_fetch',
    risk: 'web',
    description:
      'Fetch a URL from this PC and return its readable content as Markdown (HTML, JSON, text, PDF and Office files). Set render=true for pages that need JavaScript.',
    parameters: fields(['url'], {
      url: { type: 'string' },
      render: flag('Load in a real browser engine first (for JavaScript-heavy pages)'),
      max_chars: whole('Maximum characters to return (default 40000)'),
    }),
    label: ({ url }) => `Fetch: ${optionalText(url)}`,
    timeoutMs: 15 * MINUTE,
    async run(args, { app, signal }) {
      const maxChars = wholeArgument(args.max_chars, CHARS.usual, CHARS.least, CHARS.most)
      return fetchWeb(app, { url: addressOf(args), render: args.render === true, maxChars }, signal)
    },
  },
  {
    name: 'web_screenshot',
    risk: 'web',
    description:
      'Open a URL in a hidden browser on this PC and return a screenshot so you can see the page layout, charts or images.',
    parameters: fields(['url'], {
      url: { type: 'string' },
      full_page: flag('Capture the whole scrolling page (up to ~8000px tall)'),
      width: whole('Viewport width in pixels (default 1280)'),
    }),
    label: ({ url }) => `Screenshot: ${optionalText(url)}`,
    async run(args, { app }) {
      if (!app.bridge.renderPage) throw new Error('Screenshots need the desktop app.')
      const { url, title, image } = await openPage(app, addressOf(args), {
        screenshot: true,
        fullPage: args.full_page === true,
        width: wholeArgument(args.width, WIDTH.usual, WIDTH.least, WIDTH.most),
        waitMs: SETTLE_MS,
      })
      return { text: `Screenshot of ${url} — "${title}"`, images: image && [image] }
    },
  },
  {
    name: 'http_request',
    risk: (args) => (methodOf(args) === 'GET' ? 'web' : 'write'),
    description:
      'Make a raw HTTP request from this PC to any API (GET/POST/PUT/PATCH/DELETE). Returns status, headers and body.',
    parameters: fields(['url'], {
      method: { type: 'string', enum: ['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'HEAD'] },
      url: { type: 'string' },
      headers: { type: 'object', additionalProperties: { type: 'string' } },
      body: text('Request body (send JSON as a string and set Content-Type)'),
    }),
    label: requestLabel,
    // A header may turn one request into another.
    summary: ({ headers, ...args }) =>
      paragraphs(
        oneLine(requestLabel(args)),
        Object.keys(headers ?? {}).length > 0 && hideSecretValues(plainRows({ headers })),
        bodyOf(args),
      ),
    async run(args, { app }) {
      const method = methodOf(args)
      const body = bodyOf(args)
      if (body && (method === 'GET' || method === 'HEAD')) {
        throw new Error(`${method} takes no body. Put the values into the address, or use POST.`)
      }
      const url = addressOf(args)
      refuseOwnAddress(app, url)
      const reply = await request(app, url, {
        method,
        headers: headersOf(args),
        body: body || undefined,
        timeoutMs: REQUEST_MS,
      })
      const lines = [...reply.headers].slice(0, MAX_HEADERS).map(([name, value]) => `${name}: ${value}`)
      const text = truncate(await reply.body.text(), MAX_BODY_CHARS)
      return `HTTP ${reply.status} ${reply.statusText}\n${lines.join('\n')}\n\n${text}`
    },
  },
])
