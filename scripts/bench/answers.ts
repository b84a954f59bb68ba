/** How quickly answers travel from a model server through the core to whoever listens: three processes. */
import { request } from 'node:http'
import { config } from '../../core/config.ts'
import { Store } from '../../core/store/store.ts'
import { type CoreProcess, startProcess } from '../../test/core-process.ts'
import { print } from './print.ts'
import { at, freshFolder, newChat, startModel } from './surroundings.ts'

const SENDS = 30
const CHUNKS = 20_000
const ROUNDS = 9
const CHATS_AT_ONCE = 50
const WORDS_A_SECOND = 100
const SECONDS = 10
const STORED_CHATS = 2000

export async function benchAnswers(): Promise<void> {
  using _model = await startModel('model.ts')
  await using folder = await freshFolder()
  fill(folder.path)
  await using core = await startProcess(folder.path)
  await core.put('/api/secrets', { openrouterKey: 'bench' })
  await core.put('/api/settings', { toolsEnabled: false })
  await firstWord(core)
  await burst(core)
  await many(core)
}

function fill(dir: string): void {
  const store = new Store(dir)
  for (let number = 0; number < STORED_CHATS; number++) {
    const chat = store.createChat({ provider: 'openrouter', id: 'm' })
    chat.title = `Chat ${number}`
    store.saveChat(chat, true)
  }
  store.flushAll()
  store.close()
}

async function firstWord(core: CoreProcess): Promise<void> {
  const times: number[] = []
  for (let send = 0; send < SENDS; send++) {
    const id = await newChat(core)
    const sent = performance.now()
    void core.post(`/api/chats/${id}/send`, { text: 'Hello' })
    await core.event('msg.delta', ({ chatId }) => chatId === id)
    times.push(performance.now() - sent)
    await core.event('chat.busy', ({ chatId, busy }) => chatId === id && !busy)
  }
  print(
    'From a send to the first word',
    `${ms(at(times, 0.5))}, 95 of 100 ${ms(at(times, 0.95))}`,
    'under 15 ms',
  )
}

async function burst(core: CoreProcess): Promise<void> {
  const ours: number[] = []
  const direct: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    const id = await newChat(core)
    let started = performance.now()
    await core.post(`/api/chats/${id}/send`, { text: `Burst ${CHUNKS}` })
    await core.event('msg.done', ({ chatId }) => chatId === id)
    ours.push(performance.now() - started)
    started = performance.now()
    await readDirectly(`Burst ${CHUNKS}`)
    direct.push(performance.now() - started)
  }
  const [own, plain] = [ours, direct].map((times) => at(times, 0.5))
  print(
    `${CHUNKS} chunks at once`,
    `${ms(own)}, directly ${ms(plain)}: × ${(own / plain).toFixed(1)}`,
    'at most × 2',
  )
}

async function many(core: CoreProcess): Promise<void> {
  const ids = await Promise.all(Array.from({ length: CHATS_AT_ONCE }, () => newChat(core)))
  const delays: number[] = []
  core.onEvent = ({ type, data }) => {
    if (type !== 'msg.delta') return
    const now = performance.timeOrigin + performance.now()
    for (const word of data.text.split(' ')) if (word) delays.push(now - Number(word))
  }
  const before = await core.load()
  const started = performance.now()
  const text = `Steady ${WORDS_A_SECOND} for ${SECONDS}`
  await Promise.all(ids.map((id) => core.post(`/api/chats/${id}/send`, { text })))
  await Promise.all(ids.map((id) => core.event('msg.done', ({ chatId }) => chatId === id, 60_000)))
  const after = await core.load()
  const share = (after.cpuMs - before.cpuMs) / (performance.now() - started)
  core.onEvent = undefined
  const words = `${CHATS_AT_ONCE} chats, ${WORDS_A_SECOND} words a second each`
  print(
    words,
    `99 of 100 words within ${ms(at(delays, 0.99))}, the last ${ms(at(delays, 1))}`,
    '60 ms, 150 ms',
  )
  print(
    '  meanwhile the core takes',
    `${Math.round(share * 100)} % of a core, ${after.memoryMb} MB`,
    '33 %, 250 MB',
  )
}

/** The least that a client can do: read the lines, parse each chunk and join its text. */
function readDirectly(text: string): Promise<string> {
  return new Promise((resolve) => {
    request(config.openrouterApi, { method: 'POST' }, (res) => {
      let answer = ''
      let rest = ''
      res.setEncoding('utf8')
      res.on('data', (piece: string) => {
        const events = (rest + piece).split('\n\n')
        rest = events.pop()!
        for (const event of events)
          if (event !== 'data: [DONE]') answer += JSON.parse(event.slice(6)).choices[0].delta.content
      })
      res.on('end', () => resolve(answer))
    }).end(text)
  })
}

const ms = (value: number) => `${value.toFixed(value < 20 ? 1 : 0)} ms`
