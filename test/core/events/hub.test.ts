import { once } from 'node:events'
import { createServer, get, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'
import { afterEach, describe, expect, it } from 'vitest'
import { type EventFilter, EventHub } from '../../../core/events/hub.ts'
import { expectReport } from '../../log.ts'

const cleanUp: (() => void)[] = []
afterEach(() => {
  for (const step of cleanUp.splice(0)) step()
})

/** A hub behind a real server. */
async function start(options?: { pingEvery: number }) {
  const hub = new EventHub(options)
  const responses: ServerResponse[] = []
  let filter: EventFilter | undefined
  const server = createServer((_, res) => {
    responses.push(res)
    hub.attach(res, filter)
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  cleanUp.push(() => {
    server.closeAllConnections()
    server.close()
  })
  const { port } = server.address() as AddressInfo
  /** One client, with the raw text that it got so far. */
  const connect = async (ownFilter?: EventFilter) => {
    filter = ownFilter
    const request = get({ port, agent: false })
    request.on('error', () => {})
    const [reply] = (await once(request, 'response')) as [IncomingMessage]
    reply.on('error', () => {})
    const client = { reply, text: '', response: responses.at(-1)! }
    reply.setEncoding('utf8').on('data', (piece) => {
      client.text += piece
    })
    return client
  }
  return { hub, connect }
}

type Client = Awaited<ReturnType<Awaited<ReturnType<typeof start>>['connect']>>

const events = (client: Client) =>
  Array.from(client.text.matchAll(/^event: (.+)\ndata: (.+)\n\n/gm), ([, type, data]) => ({
    type,
    data: JSON.parse(data),
  }))

const piece = (at: number, index = 0) => ({ chatId: 'c', msgId: 'm', index, at })

describe('a stream', () => {
  it('begins with its head and a comment, then carries events byte for byte', async () => {
    const { hub, connect } = await start()
    const client = await connect()
    hub.emit('toast', { text: 'one\ntwo' })
    await expect.poll(() => events(client)).toHaveLength(1)
    expect(client.reply.headers).toMatchObject({
      'content-type': 'text/event-stream; charset=utf-8',
      'cache-control': 'no-cache, no-transform',
      'x-accel-buffering': 'no',
    })
    expect(client.text).toBe(': connected\n\nevent: toast\ndata: {"text":"one\\ntwo"}\n\n')
  })

  it('reaches everybody else when some clients fail or have gone', async () => {
    const { hub, connect } = await start()
    expectReport(/^The event toast did not reach a client: Error: a broken filter$/)
    const clients: Client[] = []
    for (let i = 0; i < 20; i++) {
      const broken = () => {
        throw new Error('a broken filter')
      }
      clients.push(await connect(i === 3 ? broken : undefined))
    }
    clients[5].response.write = () => {
      throw new Error('a broken connection')
    }
    clients[7].reply.destroy()
    await expect.poll(() => hub.clients.size).toBe(19)
    hub.emit('toast', { text: 'hello' })
    const rest = clients.filter((_, i) => ![3, 5, 7].includes(i))
    await expect.poll(() => rest.every((client) => events(client).length === 1)).toBe(true)
    expect([3, 5, 7].flatMap((i) => events(clients[i]))).toEqual([])
  })

  it('gives each filtered client what its filter answers', async () => {
    const { hub, connect } = await start()
    const answers: Record<string, boolean | object> = { toast: { text: 'changed' }, 'chat.reload': false }
    const filtered = await connect((type) => answers[type] ?? true)
    const whole = await connect()
    hub.emit('toast', { text: 'secret' })
    hub.emit('chat.reload', { chatId: 'c' })
    hub.emit('chat.busy', { chatId: 'c', busy: true })
    await expect.poll(() => events(whole)).toHaveLength(3)
    await expect
      .poll(() => events(filtered))
      .toEqual([
        { type: 'toast', data: { text: 'changed' } },
        { type: 'chat.busy', data: { chatId: 'c', busy: true } },
      ])
  })

  it('is cut off when its page has frozen, and then holds no memory', async () => {
    const { hub, connect } = await start({ pingEvery: 50 })
    const frozen = await connect()
    frozen.reply.pause()
    const text = 'x'.repeat(1024 * 1024)
    for (let i = 0; i < 24; i++) hub.emit('toast', { text })
    expect(frozen.response.writableLength).toBeGreaterThan(8 * 1024 * 1024)
    const reading = await connect()
    await expect.poll(() => hub.clients.size).toBe(1)
    expect(frozen.response.writableLength).toBe(0)
    expect(reading.response.destroyed).toBe(false)
    await expect.poll(() => reading.text).toContain(': ping\n\n')
  })
})

describe('streamed text', () => {
  it('joins to the whole text, each piece with its place, and comes before what follows it', async () => {
    const { hub, connect } = await start()
    const client = await connect()
    let answer = ''
    for (let i = 0; i < 200; i++) {
      const word = `word ${i} `
      hub.delta('msg.delta', 'm:m:0', piece(answer.length), word)
      answer += word
      if (i % 20 === 0) await pause(5)
    }
    hub.emit('msg.done', { chatId: 'c', msgId: 'm', status: 'done', endedAt: 1 })
    await expect.poll(() => events(client).at(-1)?.type).toBe('msg.done')
    const deltas = events(client).slice(0, -1)
    let received = ''
    for (const { type, data } of deltas) {
      expect(type).toBe('msg.delta')
      expect(data.at).toBe(received.length)
      received += data.text
    }
    expect(received).toBe(answer)
    expect(deltas.length).toBeLessThan(20)
  })

  it('goes out at once at the start of a part, then with the shortest delay that was asked for', async () => {
    const { hub, connect } = await start()
    const client = await connect()
    hub.delta('msg.delta', 'a', piece(0), 'first', 5000)
    await expect.poll(() => events(client).map(({ data }) => data.text)).toEqual(['first'])

    hub.delta('msg.delta', 'a', piece(5), ' slow', 5000)
    hub.delta('msg.delta', 'b', piece(9, 1), 'quick', 20)
    await expect.poll(() => events(client).map(({ data }) => data.text)).toEqual(['first', ' slow', 'quick'])
  })
})
