import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { App } from '../../../common/app.ts'
import type { ToolResult } from '../../../common/tools.ts'
import { config } from '../../../core/config.ts'
import { restsUntil } from '../../../core/web/engines.ts'
import { searchWeb } from '../../../core/web/search.ts'
import { FakeServer, type Handler } from '../../fakes/http-server.ts'

const wrapped = (url: string) => `//duckduckgo.com/l/?uddg=${encodeURIComponent(url)}&amp;rut=1`
const duckResult = (title: string, href: string) =>
  `<div class="result"><h2><a class="result__a" href="${href}">${title}</a></h2><a class="result__snippet">About\n ${title}</a></div>`
const bingResult = (title: string, href: string) =>
  `<li class="b_algo"><h2><a href="${href}">${title}</a></h2><div class="b_caption"><p>About ${title}</p></div></li>`

const engines = new FakeServer()
const page = (status: number, html: string): Handler => {
  return (_, res) => void res.writeHead(status, { 'content-type': 'text/html' }).end(html)
}
const asked = () => engines.requests.map(({ method, path }) => `${method} ${path}`)

let braveKey = ''
const app = { store: { getSecret: () => braveKey }, bridge: {} } as unknown as App
const search = async (query: string, count = 8) => (await searchWeb(app, query, count)) as ToolResult

beforeAll(async () => {
  await engines.listen()
  Object.assign(config, { braveSearch: engines.origin, duckDuckGo: engines.origin, bing: engines.origin })
})
beforeEach(() => {
  engines.requests = []
  engines.on('GET /res/v1/web/search', page(429, ''))
  engines.on('POST /html/', page(200, duckResult('Duck', wrapped('https://duck.test/a+b?c=1&d=2'))))
  engines.on('GET /search', page(200, bingResult('Bing', 'https://bing.test/')))
})
afterEach(() => {
  Object.assign(restsUntil, { ddg: 0, bing: 0 })
  braveKey = ''
  app.bridge = {} as App['bridge']
})
afterAll(() => engines.close())

test('the answer lists title, address and snippet, and is remembered', async () => {
  engines.on(
    'POST /html/',
    page(
      200,
      [
        duckResult('Buy now', wrapped('https://127.0.0.1/y.js?ad=1')),
        duckResult('<b>First</b>\n page', wrapped('https://duck.test/a+b?c=1&d=2')),
        duckResult('Second', 'https://second.test/'),
        duckResult('Third', 'https://third.test/'),
      ].join(''),
    ),
  )
  const found = await search(' Two Ducks', 2)
  expect(found.text).toBe(
    `Results from DuckDuckGo for " Two Ducks":

1. First page
   https://duck.test/a+b?c=1&d=2
   About First page

2. Second
   https://second.test/
   About Second`,
  )
  expect(engines.requests[0]).toMatchObject({ body: 'q=+Two+Ducks&kl=us-en' })
  // To a request with this header the engine answers with its bot check.
  expect(engines.requests[0].headers).not.toHaveProperty('accept-language')

  const copy = structuredClone(found)
  for (const source of found.meta!.sources as { n?: number }[]) source.n = 1
  expect(await search('two DUCKS ', 2)).toEqual(copy)
  expect(asked()).toEqual(['POST /html/'])
  await search('two ducks', 1)
  expect(asked()).toHaveLength(2)
})

test('with a key Brave comes first, and its refusal leads on', async () => {
  braveKey = 'key'
  expect((await search('brave refuses')).text).toContain('Results from DuckDuckGo')
  engines.on('GET /res/v1/web/search', ({ query, headers }) => {
    const title = `${query.get('q')} ${query.get('count')} ${headers['x-subscription-token']}`
    return {
      web: { results: [{ title, url: 'https://b.test/', description: 'A <strong>bold</strong> word' }] },
    }
  })
  expect((await search('a&b', 3)).text).toContain('1. a&b 3 key\n   https://b.test/\n   A bold word')
})

test("an engine's bot check rests it, and one page engine is always asked", async () => {
  engines.on('POST /html/', page(202, ''))
  const target = Buffer.from('https://target.test/ü').toString('base64url')
  engines.on('GET /search', page(200, bingResult('Bing', `/ck/a?u=a1${target}`)))
  expect((await search('checked')).text).toContain(
    'Results from Bing for "checked":\n\n1. Bing\n   https://target.test/ü',
  )

  engines.requests = []
  engines.on('GET /search', page(503, ''))
  expect((await search('busy')).text).toMatch(/"busy" could not be made.*\(Bing: .*HTTP 503\)/)
  await search('both rest')
  expect(asked()).toEqual(['GET /search', 'GET /search'])

  const inMinutes = (time: number) => Math.round((time - Date.now()) / 60_000)
  expect([restsUntil.ddg, restsUntil.bing].map(inMinutes)).toEqual([10, 2])
  restsUntil.ddg = Date.now() - 1
  engines.on('POST /html/', page(200, duckResult('Back', 'https://back.test/')))
  expect((await search('later')).text).toContain('1. Back')
})

test('searches that are stopped while they wait for their turn are never sent', async () => {
  restsUntil.bing = Date.now() + 60_000
  const held = Promise.withResolvers<void>()
  engines.on('POST /html/', async (request, res) => {
    await held.promise
    return page(200, duckResult('Duck', 'https://duck.test/'))(request, res)
  })
  const stop = new AbortController()
  const first = search('first in line')
  const others = ['second', 'third'].map((query) => searchWeb(app, query, 8, stop.signal))
  await vi.waitUntil(() => engines.requests.length)
  stop.abort()
  for (const other of others) await expect(other).rejects.toThrow('aborted')
  held.resolve()
  expect((await first).text).toContain('1. Duck')
  await search('last in line')
  expect(engines.requests.map(({ body }) => new URLSearchParams(body).get('q'))).toEqual([
    'first in line',
    'last in line',
  ])
})

test('searches that wait take the answer of the same one before them, and leave an engine alone that refuses', async () => {
  restsUntil.bing = Date.now() + 60_000
  await Promise.all(['same', 'Same ', 'same'].map((query) => search(query)))
  expect(asked()).toEqual(['POST /html/'])

  restsUntil.bing = 0
  engines.requests = []
  engines.on('POST /html/', page(202, ''))
  await Promise.all(Array.from({ length: 40 }, (_, i) => search(`question ${i}`)))
  expect(asked().filter((request) => request === 'POST /html/')).toHaveLength(1)
})

test('a result page that scripts draw is read from the hidden browser', async () => {
  engines.on('POST /html/', page(200, '<p>Nothing'))
  engines.on('GET /search', page(200, '<div id="b_results"></div>'))
  const renderPage = vi.fn(async (url: string) => ({
    url,
    title: '',
    text: '',
    // The page has headings in links, and links in headings.
    html: `<li class="b_algo"><a href="https://top.test/"><h2>Top</h2></a></li>${bingResult('Drawn', '/x')}`,
  }))
  app.bridge = { renderPage } as unknown as App['bridge']
  expect((await search('drawn')).text).toMatch(/1\. Top\n.*top\.test.*2\. Drawn/s)
  expect(renderPage).toHaveBeenCalledWith(`${engines.origin}/search?q=drawn&setlang=en-US`, { waitMs: 800 })

  engines.on('GET /search', page(200, 'Solve this CAPTCHA'))
  expect(await search('captcha')).toMatch(/^No results .*\(Bing: it takes this PC for a robot\)/s)
  expect(restsUntil.bing).toBeGreaterThan(Date.now() + 4 * 60_000)
  expect(renderPage).toHaveBeenCalledTimes(1)
})

test('a page with a new layout still gives its headings, and one that finds nothing is no failure', async () => {
  const result = (title: string, href: string) =>
    `<section><div><h3><a href="${href}">${title}</a></h3></div><span>About ${title}, at length</span></section>`
  const newPage = [
    result('News', 'https://news.duckduckgo.com/'),
    result('Tea', wrapped('https://tea.test/')),
    result('Cups', 'https://cups.test/a'),
  ]
  const html = `<header><h2><a href="/settings">Settings</a></h2></header><main>${newPage.join('')}</main>`
  engines.on('POST /html/', page(200, html.replace('news.duckduckgo.com', '127.0.0.1')))
  expect((await search('new layout')).text).toBe(
    `Results from DuckDuckGo for "new layout":

1. Tea
   https://tea.test/
   About Tea, at length

2. Cups
   https://cups.test/a
   About Cups, at length`,
  )
  for (const route of ['POST /html/', 'GET /search']) engines.on(route, page(200, '<p>Nothing found</p>'))
  expect(await search('nothing')).toMatch(/^No results for "nothing"/)
})

test('without a network the search says that it could not ask', async () => {
  const { duckDuckGo, bing } = config
  Object.assign(config, { duckDuckGo: 'http://duck.invalid', bing: 'http://bing.invalid' })
  const { text, meta } = await search('offline')
  expect(text).toMatch(/could not be made.*no internet connection/)
  expect(meta).toMatchObject({
    failedWith: 503,
    problem: 'Brennic AI seems to have no internet connection.',
  })
  Object.assign(config, { duckDuckGo, bing })
})
