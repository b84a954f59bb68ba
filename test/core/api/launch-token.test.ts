import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { ToolDefinition } from '../../../common/tools.ts'
import { callTool } from '../../../core/loop/call-tool.ts'
import { addressKey } from '../../../core/system/address-key.ts'
import { type Bench, freshFolder, start } from '../../start.ts'

/** Whoever holds the launch token holds this PC. */
test('the launch token stays inside the program', async () => {
  const lines: string[] = []
  for (const name of ['log', 'info', 'warn', 'error'] as const) {
    vi.spyOn(console, name).mockImplementation((...words) => void lines.push(words.map(String).join(' ')))
  }
  await using bench = await start()
  const { token, model, url } = bench
  const replies: string[] = []
  const ask = async (path: string, method = 'GET', body?: unknown) => {
    // The token goes into the address, where it could most easily be repeated.
    const response = await fetch(`${url}${path}${path.includes('?') ? '&' : '?'}t=${token}`, {
      method,
      body: body === undefined ? undefined : JSON.stringify(body),
      headers: { 'Sec-Fetch-Dest': 'iframe' },
      redirect: 'manual',
    })
    const text = await response.text()
    replies.push(`${method} ${path}: ${JSON.stringify([...response.headers])} ${text}`)
    return text
  }

  const { id } = JSON.parse(await ask('/api/chats', 'POST', {}))
  const file = JSON.parse(await ask('/api/upload?name=a.html', 'POST', 'text'))
  const paths = ['state', 'status', 'usage', 'models', 'agent-stats', 'outbox', `files/${file.id}`, 'nothing']
  for (const path of paths) await ask(`/api/${path}`)
  for (const path of ['/', '/settings/models', '/oauth/openrouter/nobody', '/api/chats/%E0%A4%A'])
    await ask(path)
  await ask('/api/auth/openrouter', 'POST')
  await ask('/api/open', 'POST', { url: `${url}/api/files/${file.id}?t=${token}` })
  await ask('/api/open', 'POST', { url: `https://example.com/?next=${encodeURIComponent(token)}` })

  // A failing answer is explained in the stream and in the log.
  model.reply({ status: 400, message: 'refused' })
  await bench.ask(id, `Open ${url}`)

  const handedOut = [
    ...replies,
    ...lines,
    ...bench.bridge.opened,
    JSON.stringify([bench.events, model.calls]),
  ]
  expect(bench.bridge.opened).toHaveLength(2)
  expect(handedOut.filter((text) => text.includes(token))).toEqual([])
  vi.restoreAllMocks()
})

test('a page of another address or port can neither use the token nor frame the interface', async () => {
  await using bench = await start()
  const { id } = await bench.upload('a.txt', 'text')
  const file = `/api/files/${id}`
  const status = async (site: string, query: string) =>
    (await fetch(`${bench.url}${file}?${query}`, { headers: { 'Sec-Fetch-Site': site } })).status
  const sites = { 'same-origin': 200, none: 200, 'same-site': 401, 'cross-site': 401 }
  for (const [site, wanted] of Object.entries(sites)) {
    expect(await status(site, `t=${bench.token}`), site).toBe(wanted)
    expect(await status(site, `key=${addressKey(file)}`), site).toBe(200)
  }

  writeFileSync(join(bench.dir, 'index.html'), 'The interface')
  bench.app.distDir = bench.dir
  expect((await fetch(bench.url)).headers.get('Content-Security-Policy')).toContain("frame-ancestors 'self'")
})

test('neither the token nor a saved key comes back in a tool result or an error text', async () => {
  const [KEY, SIGN_IN] = ['my.own-key.0123456789', 'signed.in.0123456789']
  const leak = () => `${bench.token} ${KEY} ${SIGN_IN} test-key`
  const tool = {
    category: 'pc',
    description: '',
    parameters: { type: 'object', properties: {} },
    risk: 'read',
  } as const
  const tells = { ...tool, name: 'tells', run: async () => ({ text: leak(), meta: { lines: [leak()] } }) }
  const fails = { ...tool, name: 'fails', run: () => Promise.reject(new Error(leak())) }
  await using bench: Bench = await start({ tools: [tells, fails] as ToolDefinition[] })
  const { app, model } = bench
  app.store.setSecret('braveKey', KEY)
  app.store.setSecret('connector', { access_token: SIGN_IN })

  const { id } = await bench.post('/api/chats')
  const path = join(await freshFolder(), 'history.txt')
  writeFileSync(path, `Visited ${bench.url}/?t=${bench.token}`)
  const read = { name: 'read_file', args: { path } }
  model.reply({ tools: [read, { name: 'tells' }, { name: 'fails' }] }, { status: 400, message: leak() })
  await bench.ask(id, 'Look around')
  const direct = [tells, fails].map((one) =>
    callTool(app, one as ToolDefinition, {}, {} as never).catch(String),
  )
  app.status = () => Promise.reject(new Error(leak()))
  const refused = await bench.fetch('/api/status')

  const told = JSON.stringify([model.calls.map(({ body }) => body), bench.events, await Promise.all(direct)])
  for (const secret of [bench.token, KEY, SIGN_IN]) expect(told).not.toContain(secret)
  expect(told).toContain('/?t=[redacted]')
  expect(told).toContain('[redacted] [redacted] [redacted] test-key')
  expect(await refused.text()).toContain('[redacted] [redacted] [redacted]')
})
