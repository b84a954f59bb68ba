import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { ToolPart } from '../../../common/chats/messages.ts'
import { sendJson } from '../../fakes/http-server.ts'
import { CODE, LinkedApp, withLinkedApp } from '../../fakes/linked-app.ts'
import { type Bench, start } from '../../start.ts'

const linksOf = async (bench: Bench) => (await bench.get('/api/applinks')).links
const slotsOf = ({ app }: Bench) =>
  [...app.store.secrets.keys()].filter((slot) => slot.startsWith('applink:'))

test('pairing twice leaves one link and one token, which nothing shows, and which outlasts a restart', async () => {
  await using bench = await start()
  await using studio = await withLinkedApp(bench)
  const link = await bench.post('/api/applinks', { code: CODE, base: `${studio.origin}//`, media: false })
  expect(link).toMatchObject({
    app: 'Studio',
    base: studio.origin,
    deviceId: 7,
    posts: true,
    lastPollAt: null,
  })
  expect(slotsOf(bench)).toEqual([`applink:${link.id}`])

  await bench.restart()
  await studio.polled()
  expect(await linksOf(bench)).toEqual([{ ...link, lastPollAt: expect.any(Number) }])
  expect(studio.requests.at(-1)!.headers['user-agent']).toBe('BrennicAI-AppLink/1.0')

  studio.on('GET /link/jobs', (_, res) => sendJson(res, 403, { message: `${studio.token} is revoked.` }))
  await expect.poll(() => linksOf(bench)).toMatchObject([{ lastError: '[redacted] is revoked.' }])
  const shown = [
    bench.events,
    await bench.get('/api/state'),
    readFileSync(join(bench.dir, 'settings.json'), 'utf8'),
  ]
  expect(JSON.stringify(shown)).not.toContain(studio.token)

  bench.app.store.setSecret(`applink:${link.id}`, '')
  await expect
    .poll(() => linksOf(bench))
    .toMatchObject([{ lastError: 'Studio has no device token on this PC; link it again.' }])
})

test('a wrong code, and an address that the token would travel to in the clear, link nothing', async () => {
  await using bench = await start()
  await using studio = await new LinkedApp().listen()
  const link = (base?: string, code = CODE) => bench.post('/api/applinks', { code, base })
  for (const base of [
    `${studio.origin}/api`,
    `${studio.origin}@example.com`,
    'http://localhost.example.com',
  ]) {
    await expect(link(base)).rejects.toThrow('The link address must start with https://')
  }
  await expect(link()).rejects.toThrow('No address is set for Zavoru Zozeva.')
  await expect(link(studio.origin, 'WRONG')).rejects.toMatchObject({
    status: 500,
    message: 'That code is wrong or has expired.',
  })
  studio.on('POST /link/pair', (_, res) => void res.end('<h1>Welcome</h1>'))
  await expect(link(studio.origin)).rejects.toThrow('Linking failed (200).')
  expect([await linksOf(bench), slotsOf(bench)]).toEqual([[], []])
})

test.each([
  ['roles', { posts: 0, media: 'on' }, [{ posts: false, media: 'auto' }]],
  ['unlink', {}, []],
])(
  'a change of %s while the app is slow to answer stays, and starts no post',
  async (change, body, after) => {
    await using bench = await start()
    await using studio = await withLinkedApp(bench)
    const [asked, answer] = [Promise.withResolvers<void>(), Promise.withResolvers<object>()]
    studio.on('GET /link/jobs', () => {
      asked.resolve()
      return answer.promise
    })
    await asked.promise
    const { length } = studio.requests
    await bench.app.appLinks!.poll()
    expect(studio.requests).toHaveLength(length)

    await using other = await withLinkedApp(bench)
    await bench.post(`/api/applinks/${studio.link.id}/${change}`, body)
    const job = studio.addPost()
    answer.resolve(studio.listing('jobs'))
    await other.polled()
    expect(await linksOf(bench)).toMatchObject([...after, { id: other.link.id }])
    expect(slotsOf(bench)).toHaveLength(after.length + 1)
    expect(job.status).toBe('queued')
    expect(await bench.post('/api/applinks/al_none/roles', body)).toEqual({ message: 'No such link' })
  },
)

test('a chat links an app only after a card that names its address', async () => {
  await using bench = await start()
  await using studio = await new LinkedApp().listen()
  const { id } = await bench.post('/api/chats')
  async function call(name: string, args = {}, decision?: string) {
    bench.model.reply({ tools: [{ name, args }] }, 'Over.')
    const answer = bench.ask(id, 'Go on')
    if (decision) {
      const card = await vi.waitUntil(() => bench.app.approvals.list()[0])
      if (name === 'link_app') expect(card.summary).toContain(studio.origin)
      await bench.post(`/api/approvals/${card.id}`, { decision })
    }
    return ((await answer).parts.find(({ type }) => type === 'tool') as ToolPart).result
  }

  const args = { code: CODE, base_url: studio.origin, media: 'false' }
  await call('link_app', args, 'deny')
  expect(studio.requests).toEqual([])
  expect(await call('app_links')).toMatch(/^This PC is not linked/)
  expect(await call('link_app', args, 'allow')).toMatch(/^Linked Studio as "Brennic AI on /)
  const [link] = await linksOf(bench)
  expect(link.media).toBe(false)
  expect(await call('app_links')).toMatch(`- ${link.id}: Studio (${studio.origin}) as`)
  expect(await call('unlink_app', { id: link.id }, 'allow')).toBe('Unlinked.')
  expect(bench.app.tools.forAgent(['pc'], ['link_app'])).toEqual([])
})
