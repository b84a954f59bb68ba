/**
 * What a model of this PC has to read anew before it answers. With a real server at hand, also how long that takes:
 *
 *     MODEL_SERVER=http://127.0.0.1:8080/v1 npm run bench first-word
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { sum } from '../../common/numbers.ts'
import { config } from '../../core/config.ts'
import { type CoreProcess, startProcess } from '../../test/core-process.ts'
import { startModelServer } from '../../test/fakes/model-server.ts'
import { print } from './print.ts'
import { freshFolder } from './surroundings.ts'

const WINDOWS = [8192, 32_768, 65_536]
/** Milliseconds: until the title and the to-dos of an answer have been asked for. */
const SETTLED = 3000
const LONGEST_ANSWER = 20_000

export async function benchFirstWord(): Promise<void> {
  config.openrouterApi = 'http://127.0.0.1:1'
  const model = (await startModelServer()).behaveLike({ kind: 'ollama', slots: 1 })
  let known = 0
  const anew = () => {
    const since = model.readings.slice(known)
    known += since.length
    return sum(since.map((reading) => reading.anew))
  }
  await withServer(model.url, async (core) => {
    const id = await newChat(core)
    await firstWord(core, id, 'Hi')
    print('A first "Hi" to a local model', tokens(anew()), 'under 2,500 tokens')
    await sleep(SETTLED)
    print('  its title and its to-dos', tokens(anew()), 'under 300 tokens')
    await firstWord(core, id, 'What should I cook today?')
    print('  the next message', tokens(anew()), 'under 100 tokens')
  })
  for (const window of WINDOWS)
    await withServer(
      model.url,
      async (core) => {
        anew()
        await firstWord(core, await newChat(core), 'Hi')
        print(`  a first "Hi" in a window of ${window / 1024}k`, tokens(anew()), 'under 2,500 tokens')
      },
      window,
    )
  await model.close()
  const { MODEL_SERVER } = process.env
  if (MODEL_SERVER) await withServer(MODEL_SERVER, timeRealServer)
}

async function timeRealServer(core: CoreProcess): Promise<void> {
  const id = await newChat(core)
  print('A real server: from "Hi" to the first word', await firstWord(core, id, 'Hi'), '')
  await sleep(SETTLED)
  const next = await firstWord(core, id, 'What should I cook today?')
  print('  the next message, with a title written between', next, 'under 1 s')
  await core.post('/api/chats/read-ahead', { text: 'T' })
  await sleep(SETTLED)
  const ahead = await firstWord(core, await newChat(core), 'Tell me of the sea')
  print(`  a new chat, ${SETTLED / 1000} s after its first letter was typed`, ahead, 'under 1 s')
}

async function withServer(
  url: string,
  work: (core: CoreProcess) => Promise<void>,
  window = 16_384,
): Promise<void> {
  await using folder = await freshFolder()
  await using core = await startProcess(folder.path)
  await core.put('/api/settings', { localServers: [{ id: 'near', name: 'Near', url, context: window }] })
  await work(core)
}

const newChat = async (core: CoreProcess): Promise<string> => (await core.post('/api/chats')).id

/** Sends a message, waits for the whole answer, and gives the time until it began. */
async function firstWord(core: CoreProcess, id: string, text: string): Promise<string> {
  core.events.length = 0
  const sent = performance.now()
  const begins = core.event('msg.part', ({ chatId }) => chatId === id, 600_000)
  const ends = core.event('msg.done', ({ chatId }) => chatId === id, 600_000)
  await core.post(`/api/chats/${id}/send`, { text })
  await begins
  const seconds = (performance.now() - sent) / 1000
  // Small models often find no end.
  const stop = setTimeout(() => void core.post(`/api/chats/${id}/stop`), LONGEST_ANSWER)
  await ends
  clearTimeout(stop)
  return `${seconds.toFixed(1)} s`
}

const tokens = (count: number) => `${count.toLocaleString('en')} tokens read anew`
