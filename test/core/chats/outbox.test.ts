import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { App } from '../../../common/app.ts'
import type { OutboxItem } from '../../../common/outbox.ts'
import { Outbox, type OutboxHandler } from '../../../core/chats/outbox.ts'
import { EventHub } from '../../../core/events/hub.ts'
import { expectReport } from '../../log.ts'
import { freshFolder, start } from '../../start.ts'
import { fakeTool } from '../loop/fake-tool.ts'

let dir: string
let sent: string[]
let failing: Set<string>

beforeEach(async () => {
  dir = await freshFolder()
  sent = []
  failing = new Set()
})
afterEach(async () => {
  vi.useRealTimers()
  await rm(dir, { recursive: true, force: true })
})

const file = () => join(dir, 'outbox.json')

function open(handler?: OutboxHandler): Outbox {
  const outbox = new Outbox({ events: new EventHub(), store: { tellDamage() {} } } as unknown as App, {
    file: file(),
  })
  outbox.handler =
    handler ??
    (async (item) => {
      if (failing.has(item.id)) throw new Error('refused')
      sent.push(item.id)
    })
  return outbox
}

const add = (outbox: Outbox, ...ids: string[]) =>
  ids.map((id) => outbox.enqueue({ id, kind: 'chat-send', chatId: 'c1', payload: { text: id } }))

test('what was queued offline goes out in the order that the person chose', async () => {
  const outbox = open()
  outbox.setOnline(false)
  const [first] = add(outbox, 'a', 'b', 'c')
  expect(add(outbox, 'a')).toEqual([first])
  expect(outbox.move('c', 'up')).toBe(true)
  expect(outbox.move('a', 'up')).toBe(true)
  expect(outbox.cancel('b')).toBe(true)
  expect(outbox.edit('c', 'changed')).toBe(true)
  await outbox.drain()
  expect(sent).toEqual([])

  // A program that ends saves no chat any more.
  outbox.app.restarting = true
  outbox.setOnline(true)
  await outbox.drain()
  expect(sent).toEqual([])
  outbox.app.restarting = false
  outbox.drain()
  await vi.waitFor(() => expect(outbox.list()).toEqual([]))
  expect(sent).toEqual(['a', 'c'])
  expect(add(outbox, 'a')).toEqual([undefined])
  expect(add(open(), 'a')).toEqual([undefined])
})

test('a failure ends the pass; later items overtake it, and it waits longer each time', async () => {
  expectReport(/^The waiting chat-send b did not go out: refused$/)
  vi.useFakeTimers()
  const outbox = open()
  outbox.setOnline(false)
  add(outbox, 'a', 'b', 'c')
  failing.add('b')
  outbox.online = true
  await outbox.drain()
  expect(sent).toEqual(['a'])
  await outbox.drain()
  expect(sent).toEqual(['a', 'c'])
  expect(outbox.list()).toMatchObject([{ id: 'b', attempts: 1, error: 'refused' }])
  for (const wait of [5000, 15_000, 60_000, 60_000]) {
    expect(outbox.list()[0].nextAt - Date.now()).toBe(wait)
    vi.advanceTimersByTime(wait)
    await outbox.drain()
  }
})

test('everybody has ids of their own', async () => {
  const outbox = open()
  outbox.setOnline(false)
  for (const owner of ['ann', 'bob', null]) outbox.enqueue({ id: 'x', kind: 'chat-send', owner })
  expect(outbox.list()).toHaveLength(3)
  expect(outbox.move('x', 'up', 'eve')).toBe(false)
  expect(outbox.cancel('x', 'bob')).toBe(true)
  expect(outbox.list().map((item) => item.owner)).toEqual(['ann', null])
  outbox.online = true
  await outbox.drain()
  expect(outbox.enqueue({ id: 'x', kind: 'chat-send', owner: 'ann' })).toBeUndefined()
  expect(outbox.enqueue({ id: 'x', kind: 'chat-send', owner: 'bob' })).toBeDefined()
})

test('the queue outlasts a crash in the middle of sending, and a damaged file is set aside', () => {
  expectReport(/outbox\.json is damaged\. It was set aside/)
  const outbox = open(() => new Promise(() => {}))
  add(outbox, 'a')
  expect(JSON.parse(readFileSync(file(), 'utf8')).items[0].status).toBe('sending')
  expect(open().list()).toMatchObject([
    { id: 'a', status: 'waiting', nextAt: 0 } satisfies Partial<OutboxItem>,
  ])

  writeFileSync(file(), '{"items": [')
  expect(open().list()).toEqual([])
  expect(readdirSync(dir)).toEqual([expect.stringMatching(/^outbox\.corrupt-\d+\.json$/)])
})

test('a tool that asks keeps nobody waiting, and a no settles it', async () => {
  const runs: unknown[] = []
  const deploy = fakeTool('deploy', {
    category: 'pc',
    risk: 'exec',
    summary: ({ key }) => `Deploys with ${key}`,
    redactArgs: (args) => ({ ...args, key: 'hidden' }),
    async run(args, { signal, progress }) {
      progress(`${signal.aborted}`)
      runs.push(args)
      return 'Done.'
    },
  })
  await using bench = await start({ tools: [deploy] })
  const { id: chatId } = await bench.post('/api/chats')
  const queue = (item: Record<string, unknown>) => bench.post('/api/outbox', { chatId, ...item })
  await bench.post('/api/outbox/online', { online: false })
  await queue({ id: 't1', kind: 'tool', payload: { name: 'deploy', args: { n: 1, key: 'abc123' } } })
  await queue({ id: 't2', kind: 'tool', payload: { name: 'deploy', args: { n: 2 } } })
  await queue({ id: 'm', kind: 'chat-send', payload: { text: 'Hello' } })
  await bench.post('/api/outbox/online', { online: true })

  await bench.event('msg.done')
  const { approvals } = await bench.get('/api/state')
  expect(approvals).toMatchObject([{ args: { n: 1 }, summary: 'Deploys with hidden' }, { args: { n: 2 } }])
  expect(JSON.stringify(approvals)).not.toContain('abc123')
  await bench.post(`/api/approvals/${approvals[0].id}`, { decision: 'allow' })
  await bench.post(`/api/approvals/${approvals[1].id}`, { decision: 'deny' })
  await vi.waitFor(async () => expect((await bench.get('/api/outbox')).items).toEqual([]))
  expect(runs).toEqual([{ n: 1, key: 'abc123' }])
  expect(await queue({ id: 'm', kind: 'chat-send' })).toEqual({ ok: true, duplicate: true })

  const hidden = await bench.post('/api/chats', { private: true })
  await expect(queue({ kind: 'chat-send', chatId: hidden.id })).rejects.toThrow('private chat')
})

test('a cancelled item takes its question back', async () => {
  await using bench = await start({ tools: [fakeTool('deploy', { risk: 'exec' })] })
  await bench.post('/api/outbox', { id: 't1', kind: 'tool', payload: { name: 'deploy' } })
  await bench.event('approval.request')
  await bench.post('/api/outbox/t1/cancel')
  expect((await bench.get('/api/state')).approvals).toEqual([])
  expect((await bench.get('/api/outbox')).items).toEqual([])
})

test('an item that could not be saved is not sent', async () => {
  const outbox = open()
  mkdirSync(join(file(), 'in the way'), { recursive: true })
  expect(() => add(outbox, 'a')).toThrow()
  await rm(file(), { recursive: true })
  await outbox.drain()
  expect(sent).toEqual([])
})
