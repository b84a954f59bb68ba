import { gzipSync } from 'node:zlib'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { Chat } from '../../../common/chats/chats.ts'
import { MINUTE } from '../../../common/time.ts'
import type { ToolArgs, ToolResult } from '../../../common/tools.ts'
import type { RenderedPage } from '../../../core/bridge.ts'
import { callTool } from '../../../core/loop/call-tool.ts'
import { createTenantApp } from '../../../core/organisation.ts'
import { addressKey } from '../../../core/system/address-key.ts'
import { webTools } from '../../../core/tools/web.ts'
import { configure } from '../../config.ts'
import { FakeServer } from '../../fakes/http-server.ts'
import { fakeInternet } from '../../fakes/internet.ts'
import { pdfFile, wordFile } from '../../fakes/office-files.ts'
import { PATIENCE } from '../../patience.ts'
import { type Bench, start } from '../../start.ts'
import { watchEventLoop } from '../../work.ts'

const STORY = '<p>The tide turns at noon, and the boats come in with the water under them.</p>'.repeat(8)

const site = new FakeServer()
let bench: Bench

/** A page at that path, with its Content-Type. */
function serve(
  path: string,
  type: string,
  body: string | Uint8Array,
  headers: Record<string, string> = {},
  status = 200,
) {
  site.on(
    `GET ${path}`,
    (_, res) => void res.writeHead(status, { 'content-type': type, ...headers }).end(body),
  )
}

const leadTo = (path: string, target: string) =>
  site.on(`GET ${path}`, (_, res) => void res.writeHead(302, { location: target }).end())

async function run(name: string, args: ToolArgs, app = bench.app): Promise<ToolResult> {
  const tool = webTools.find((one) => one.name === name)!
  return (await callTool(app, tool, args, { autoApprove: true }))!
}

beforeAll(async () => {
  await site.listen()
  bench = await start()
})
afterAll(async () => {
  await bench[Symbol.asyncDispose]()
  await site.close()
})

test('a chat reads a page and a PDF behind redirects, and knows its sources', async () => {
  serve(
    '/tides',
    'text/html',
    `<title>Tides</title><article><h1>Tides</h1>${STORY}<a href="next.html">Next</a></article>`,
  )
  leadTo('/old', '/tides')
  serve('/tables.pdf', 'application/pdf', pdfFile(['High water 12:04', 'Low water 18:15']))
  leadTo('/pdf', '/tables.pdf')

  const { id }: Chat = await bench.post('/api/chats')
  bench.model.reply(
    {
      tools: [
        { name: 'web_fetch', args: { url: `${site.origin}/old` } },
        { name: 'web_fetch', args: { url: `${site.origin}/pdf` } },
      ],
    },
    'High water is at 12:04 [2].',
  )
  const answer = await bench.ask(id, 'When is high water?')
  const [page, pdf] = answer.parts.filter((part) => part.type === 'tool')
  expect(page.result).toMatch(`# Tides\nURL: ${site.origin}/tides (HTTP 200)\n\n## Tides\n\nThe tide turns`)
  expect(page.result).toContain(`[Next](${site.origin}/next.html)`)
  expect(pdf.result).toBe(`# PDF: ${site.origin}/pdf\n\nHigh water 12:04\n\nLow water 18:15`)
  expect(answer.sources).toMatchObject([
    { n: 1, title: 'Tides', url: `${site.origin}/tides` },
    { n: 2, title: `PDF: ${site.origin}/pdf`, snippet: 'High water 12:04\n\nLow water 18:15' },
  ])
})

test('hostile replies end in a cut result or a sentence, while another chat streams on', async () => {
  const zeros = gzipSync(Buffer.alloc(256 * 1024 ** 2, 'a '), { level: 1 })
  serve('/bomb', 'text/plain', zeros, { 'content-encoding': 'gzip' })
  serve('/picture', 'image/png', zeros, { 'content-encoding': 'gzip' })
  serve('/deep', 'text/html', `<title>Deep</title>${'<div>'.repeat(2000)}${STORY}`)
  serve('/tags', 'text/html', Buffer.alloc(4 * 1024 ** 2, '<p>'))

  const { id }: Chat = await bench.post('/api/chats')
  bench.model.reply({ text: Array.from({ length: 400 }, (_, i) => `${i} `), pace: 10 })
  const streaming = bench.ask(id, 'Count')
  await bench.event('msg.delta', ({ chatId }) => chatId === id)
  const longestHold = watchEventLoop()
  configure({ webPage: { fetch: PATIENCE, read: 2 * PATIENCE } })
  const hostile = ['bomb', 'picture', 'deep', 'tags'].map((path) =>
    run('web_fetch', { url: `${site.origin}/${path}` }),
  )
  const [bomb, picture, deep, tags] = await Promise.allSettled(hostile)
  const hold = longestHold()
  expect(bomb).toMatchObject({
    value: { text: expect.stringMatching(/^# .*\/bomb \(HTTP 200, text\/plain\)\n\na a a/) },
  })
  expect(picture).toMatchObject({
    reason: { message: expect.stringContaining('/picture is larger than 50 MB.') },
  })
  expect(deep).toMatchObject({ value: { text: expect.stringMatching(/^# Deep\nURL: .*\n\nThe tide turns/) } })
  expect(tags).toMatchObject({
    reason: { message: expect.stringMatching(/\/tags cannot be read.* http_request\.$/) },
  })
  expect(hold).toBeLessThan(3000)
  expect((await streaming).status).toBe('done')
})

test('no tool reaches the program itself, but for the preview of a site', async () => {
  const own = `${bench.url}/api/state?t=${bench.token}`
  leadTo('/home', own)
  // The server takes what stands between the slashes for a host and passes over it.
  leadTo('/detour', own.replace('/api', '//x/api'))
  const refused = 'This address belongs to Brennic AI itself.'
  const renderPage = vi.fn(async (url: string) => ({ url, title: '', html: '', text: '' }))
  bench.bridge.renderPage = renderPage
  for (const [name, args] of [
    ['web_fetch', { url: own }],
    ['web_fetch', { url: own, render: true }],
    ['web_fetch', { url: `${site.origin}/home` }],
    ['web_screenshot', { url: own }],
    ['http_request', { url: own }],
    ['http_request', { url: `${site.origin}/home` }],
    ['http_request', { url: `${site.origin}/detour` }],
  ] as const) {
    await expect(run(name, args), `${name} ${args.url}`).rejects.toThrow(refused)
  }
  expect(renderPage).not.toHaveBeenCalled()

  const site1 = '/api/sites/s1/preview'
  const preview = `${bench.url}${site1}/${addressKey(site1)}/`
  expect((await run('http_request', { url: preview })).text).toMatch(/^HTTP 404/)
  delete bench.bridge.renderPage
})

test('a page that scripts draw is read as the hidden browser shows it', async () => {
  const drawn = (url: string): RenderedPage => ({
    url: `${url}#/start`,
    title: 'Drawn',
    html: `<html><body><main>${STORY}</main></body></html>`,
    text: '',
    image: { mime: 'image/jpeg', data: 'AAAA' },
  })
  serve('/app', 'text/html', '<title>App</title><div id="root">Loading</div><script>draw()</script>')
  serve('/short', 'text/html', '<title>Short</title><p>Closed on Mondays.')
  const renderPage = vi.fn(async (url: string) => drawn(url))
  bench.bridge.renderPage = renderPage

  const { text, meta } = await run('web_fetch', { url: `${site.origin}/app` })
  expect(text).toMatch(`# Drawn\nURL: ${site.origin}/app#/start (rendered)\n\nThe tide turns`)
  expect(meta?.sources).toMatchObject([{ title: 'Drawn', url: `${site.origin}/app#/start` }])

  renderPage.mockRejectedValue(new Error('No browser was found.'))
  expect((await run('web_fetch', { url: `${new URL(site.origin).host}/short` })).text).toBe(
    `# Short\nURL: ${site.origin}/short (HTTP 200)\n\nClosed on Mondays.`,
  )
  await expect(run('web_fetch', { url: `${site.origin}/short`, render: true })).rejects.toThrow('No browser')

  renderPage.mockImplementation(async (url) => drawn(url))
  expect(await run('web_screenshot', { url: 'example.test', width: 99_999 })).toMatchObject({
    text: 'Screenshot of https://example.test#/start — "Drawn"',
    images: [{ mime: 'image/jpeg', data: 'AAAA' }],
  })
  expect(renderPage).toHaveBeenLastCalledWith('https://example.test', {
    screenshot: true,
    fullPage: false,
    width: 3840,
    waitMs: 2000,
  })
  delete bench.bridge.renderPage
  await expect(run('web_screenshot', { url: 'example.test' })).rejects.toThrow(
    'Screenshots need the desktop app.',
  )
})

test("an organisation's tools reach public addresses only, also behind a redirect", async () => {
  const acme = createTenantApp(bench.app, { id: 'acme' })
  const { port } = new URL(site.origin)
  fakeInternet({ 'public.test': [['203.0.113.7']] })
  leadTo('/inside', `http://127.0.0.1:${port}/secret`)
  serve('/open', 'text/plain', 'Open to all')
  const secret = vi.fn()
  site.on('GET /secret', secret)
  const blocked =
    'Blocked: 127.0.0.1 is a private or local address. Only public websites can be reached from here.'
  for (const name of ['web_fetch', 'http_request']) {
    for (const url of ['http://127.0.0.1/', `http://public.test:${port}/inside`]) {
      await expect(run(name, { url }, acme), `${name} ${url}`).rejects.toThrow(blocked)
    }
  }
  expect(secret).not.toHaveBeenCalled()
  expect((await run('web_fetch', { url: `http://public.test:${port}/open` }, acme)).text).toContain(
    'Open to all',
  )
  vi.restoreAllMocks()
  await acme.shutdown()
})

test('what lies at an address comes as text or as a picture', async () => {
  serve('/data', 'application/json', '{ "a":1 }')
  serve('/sjis', 'text/plain; charset=shift_jis', Buffer.from([0x93, 0xfa, 0x96, 0x7b]))
  const unnamed = Buffer.from(`Stra\xdfe;Gr\xf6\xdfe\n${'1;2\n'.repeat(50_000)}K\xf6nigsallee;3\n`, 'latin1')
  serve('/old.csv', 'text/csv', unnamed)
  serve('/old', 'text/html', unnamed)
  serve(
    '/gone',
    'text/html',
    `<title>Gone</title><p>${'This page has moved away for good. '.repeat(20)}`,
    {},
    404,
  )
  leadTo('/lost', '/gone')
  serve('/dot.png', 'image/png; q=1', Buffer.from('dot'))
  serve('/app.zip', 'application/zip', Buffer.from('PK\0\0'))
  serve('/offer.docx', 'text/html', wordFile(['The offer ends in May']))
  const read = async (path: string) => (await run('web_fetch', { url: `${site.origin}/${path}` })).text

  expect(await read('data')).toBe(`# ${site.origin}/data (HTTP 200, application/json)\n\n{ "a":1 }`)
  expect(await read('sjis')).toContain('日本')
  serve('/bucket', 'binary/octet-stream', '\n<!DOCTYPE html><title>Stored</title><p>A page in a bucket')
  expect(await read('bucket')).toBe(`# Stored\nURL: ${site.origin}/bucket (HTTP 200)\n\nA page in a bucket`)
  for (const old of ['old.csv', 'old']) expect(await read(old)).toContain('Straße;Größe')
  expect(await read('lost')).toMatch(`# Gone\nURL: ${site.origin}/gone (HTTP 404)\n\nThis page`)
  for (const name of ['web_fetch', 'http_request'])
    expect((await run(name, { url: `${site.origin}/app.zip` })).text).toContain('(4 bytes that are no text.')
  expect(await read('offer.docx')).toBe(`# DOCX: ${site.origin}/offer.docx\n\nThe offer ends in May`)
  expect(await run('web_fetch', { url: `${site.origin}/dot.png` })).toMatchObject({
    text: `Image at ${site.origin}/dot.png (image/png; q=1, 3 bytes).`,
    images: [{ mime: 'image/png', data: 'ZG90' }],
  })
})

test.each([
  ['text/html', `<title>Not found</title><p>${'This page is gone for good. '.repeat(20)}`],
  ['application/json', '{"error":"gone"}'],
  ['image/png', 'dot'],
])('a dead link is read, but is no source: %s', async (type, body) => {
  serve('/dead', type, body, {}, 404)
  const { text, meta } = await run('web_fetch', { url: `${site.origin}/dead` })
  expect(text).toMatch(/gone|Image at/)
  expect(meta).toEqual({ failedWith: 404, sources: [] })
})

test('a page is remembered for a while, unless it is near, has failed, or forbids it', async () => {
  const acme = createTenantApp(bench.app, { id: 'acme' })
  fakeInternet({ 'public.test': [['203.0.113.7']] })
  const { port } = new URL(site.origin)
  const fetched = (origin: string, app = bench.app) =>
    run('web_fetch', { url: `${origin}/news` }, app).then(({ text }) => /v\d/.exec(text)?.[0])
  const far = () => fetched(`http://public.test:${port}`, acme)

  serve('/news', 'text/plain', 'v1', {}, 404)
  expect([await far(), await fetched(site.origin)]).toEqual(['v1', 'v1'])
  serve('/news', 'text/plain', 'v2', { 'cache-control': 'private, no-store' })
  expect([await far(), await fetched(site.origin)]).toEqual(['v2', 'v2'])
  serve('/news', 'text/plain', 'v3', { 'cache-control': 'no-cache, must-revalidate' })
  site.requests = []
  expect(await Promise.all(Array.from({ length: 20 }, far))).toEqual(Array(20).fill('v3'))
  expect(site.requests.length).toBeLessThan(5)
  expect([await far(), await fetched(site.origin)]).toEqual(['v3', 'v3'])
  serve('/news', 'text/plain', 'v4')
  expect([await far(), await fetched(site.origin)]).toEqual(['v3', 'v4'])
  // A schedule looks every ten minutes whether there is something new.
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 10 * MINUTE)
  expect(await far()).toBe('v4')
  clock.mockRestore()

  // Only the line about a picture is remembered, and each answer has its own copy of that.
  serve('/dot.png', 'image/png', Buffer.from('dot'))
  const picture = () => run('web_fetch', { url: `http://public.test:${port}/dot.png` }, acme)
  const first = await picture()
  expect(first.images).toHaveLength(1)
  ;(first.meta!.sources as object[]).length = 0
  const again = await picture()
  expect(again.images).toBeUndefined()
  expect(again.meta!.sources).toHaveLength(1)
  vi.restoreAllMocks()
  await acme.shutdown()
})

test('hundreds that wait for one slow site hold nobody up who reads another', async () => {
  const held = Promise.withResolvers<void>()
  site.on('GET /slow', async (_, res) => {
    await held.promise
    res.writeHead(200, { 'content-type': 'text/plain' }).end('slow')
  })
  serve('/quick', 'text/plain', 'quick')
  const slow = Array.from({ length: 300 }, () => run('web_fetch', { url: `${site.origin}/slow` }))
  await vi.waitUntil(() => site.open)
  const other = site.origin.replace('127.0.0.1', 'localhost')
  expect((await run('web_fetch', { url: `${other}/quick` })).text).toContain('quick')
  held.resolve()
  await Promise.all(slow)
})

test('a site that wants a cookie is read in the hidden browser, and a bot check that stays is no source', async () => {
  site.on('GET /cookie', ({ headers }, res) => {
    if (headers.cookie) res.writeHead(200, { 'content-type': 'text/html' }).end(STORY)
    else res.writeHead(302, { location: '/cookie', 'set-cookie': 'seen=1' }).end()
  })
  const url = `${site.origin}/cookie`
  await expect(run('web_fetch', { url })).rejects.toThrow('It only leads in circles')
  const check = '<title>Just a moment...</title><p>Verifying you are human. This may take a few seconds.</p>'
  serve('/closed', 'text/html', check, {}, 403)

  bench.bridge.renderPage = async (url) => ({
    url,
    title: '',
    html: url.endsWith('closed') ? check : STORY,
    text: '',
  })
  expect((await run('web_fetch', { url })).text).toContain('The tide turns')
  const { text, meta } = await run('web_fetch', { url: `${site.origin}/closed` })
  expect(text).toContain('shows only a check that keeps programs out')
  expect(meta).toEqual({ failedWith: 403, sources: [] })
  delete bench.bridge.renderPage
})

test('a raw request shows status, headers and body; all but GET ask first', async () => {
  site.on('POST /orders', ({ body, headers }, res) => {
    res.writeHead(422, 'Bad order', { 'x-b': '2', 'X-A': '1' }).end(`${headers['x-own']} ${body.tea}`)
  })
  site.on('HEAD /orders', (_, res) => void res.writeHead(200).end())
  const order = {
    method: 'post',
    url: `${site.origin}/orders`,
    headers: { 'X-Own': 'mine' },
    body: '{"tea":1}',
  }
  const { text } = await run('http_request', order)
  expect(text).toMatch(/^HTTP 422 Bad order\nconnection: .*\nx-a: 1\nx-b: 2\n\nmine 1$/s)
  expect((await run('http_request', { method: 'head', url: order.url })).text).toMatch(
    /^HTTP 200 OK\n.*\n\n$/s,
  )

  const { risk, summary, label } = webTools.find(({ name }) => name === 'http_request')!
  const riskOf = risk as (args: ToolArgs) => string
  expect([{}, { method: 'get' }, { method: 'head' }, order].map(riskOf)).toEqual([
    'web',
    'web',
    'write',
    'write',
  ])
  // Whoever allows a request knows all that it sends.
  for (const body of [order.body, { tea: 1 }]) {
    expect(summary!({ ...order, body })).toBe(`POST ${order.url}\n\nHeaders:\n  X-Own: mine\n\n{"tea":1}`)
  }
  const headers = { Authorization: 'Bearer 3f9a8c7b6d5e4f3a2b1c' }
  expect(summary!({ url: '/', headers })).toBe('GET /\n\nHeaders:\n  Authorization: Bearer [redacted]')
  expect(summary!({ url: '/', headers: {} })).toBe('GET /')
  expect(summary!({ ...order, body: 'x'.repeat(5000) })).toMatch(/x{5000}$/)
  expect(label!({})).toBe('GET ')
})

test('a failure tells what to do next', async () => {
  const closed = await new FakeServer().listen()
  await closed.close()
  const failures: [string, ToolArgs, RegExp][] = [
    [
      'web_fetch',
      { url: 'http://nowhere.invalid/' },
      /ENOTFOUND nowhere\.invalid\. .*web_search|EAI_AGAIN .*no internet connection/,
    ],
    ['http_request', { url: closed.origin }, /ECONNREFUSED.*whether the server is running/],
    ['http_request', { url: closed.origin, body: 'x' }, /use POST/],
    ['web_fetch', {}, /url is missing.*web_search/],
    ['web_search', { q: 'trains to Paris' }, /"query" is missing/],
  ]
  for (const [name, args, advice] of failures) await expect(run(name, args)).rejects.toThrow(advice)
})
