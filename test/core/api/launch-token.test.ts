import { expect, test, vi } from 'vitest'
import { start } from '../../start.ts'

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
    // In the address, where it could most easily be repeated.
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
