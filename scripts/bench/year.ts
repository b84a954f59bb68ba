/** The program with the data folder of somebody who has used it for a year. */
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { config } from '../../core/config.ts'
import { type CoreProcess, startProcess } from '../../test/core-process.ts'
import { measure, openChat, prepare } from './chat-list.ts'
import { print } from './print.ts'
import { CHATS, launch, timed, words, writeChats } from './search.ts'
import { freshFolder, newChat, startModel } from './surroundings.ts'
import { buildInterface, showPage } from './window.ts'

const MODEL = { provider: 'openrouter', id: 'stealth/crouton-alpha' } as const
const FILES = 3000
const AGENTS = 20_000
const SWARM = 100
/** Of one chat, one after the other. */
const ANSWERS = 6
const ANSWER_SECONDS = 10
const IN_AN_HOUR = 3600 / (ANSWERS * ANSWER_SECONDS)

export async function benchYear(): Promise<void> {
  await using folder = await freshFolder()
  const [dataDir, distDir] = [join(folder.path, 'data'), join(folder.path, 'interface')]
  mkdirSync(dataDir)
  writeChats(dataDir)
  writeFiles(dataDir)
  writeAgents(dataDir)
  await buildInterface(distDir)
  await use(dataDir)

  using _model = await startModel('model.ts')
  const begun = performance.now()
  await using core = await startProcess(dataDir, distDir)
  await using window = await showPage(core.url, core.token)
  const start = `${Math.round(performance.now() - begun)} ms`
  print(`With ${CHATS} chats, ${FILES} files and ${AGENTS} agents: the start`, start, '3000 ms')
  const { took } = await timed(() => core.get(`/api/search?q=${words(1)}`))
  print('  the first search', `${Math.round(took)} ms`, '1000 ms')
  await window.page.evaluate(prepare)
  await measure(window.page, 'opening a chat', openChat, '150 ms')
  print('  the core takes', `${(await core.load()).memoryMb} MB`, '500 MB')
  print('  an hour of chatting writes', `${await writtenInAnHour(core, dataDir)} MB`, '100 MB')
}

function writeFiles(dataDir: string): void {
  mkdirSync(join(dataDir, 'files'))
  for (let n = 0; n < FILES; n++) {
    const [id, text] = [`f_${n}`, words(500)]
    const meta = {
      id,
      name: `${words(2)}.txt`,
      mime: 'text/plain',
      size: text.length,
      kind: 'text',
      createdAt: n,
    }
    writeFileSync(join(dataDir, 'files', id), text)
    writeFileSync(join(dataDir, 'files', `${id}.meta.json`), JSON.stringify(meta))
  }
}

function writeAgents(dataDir: string): void {
  mkdirSync(join(dataDir, 'agents'))
  const end = Date.now()
  for (let n = 0; n < AGENTS; n++) {
    const [id, task, result] = [`a_${n}`, words(30), words(150)]
    const times = { createdAt: end - (AGENTS - n) * 1000, endedAt: end }
    const parts = [{ type: 'text', text: result }]
    const agent = { id, name: words(2), task, model: MODEL, status: 'done', ...times, parts, result }
    const swarm = { swarmId: `s_${Math.floor(n / SWARM)}`, swarmName: 'Survey', role: 'worker' }
    writeFileSync(join(dataDir, 'agents', `${id}.json`), JSON.stringify({ ...agent, ...swarm }))
  }
}

/** Leaves what the program itself keeps beside the chats: their index, that of the search, and the ledger. */
async function use(dataDir: string): Promise<void> {
  config.searchIndexDelay = 0
  await using app = await launch(dataDir)
  for (let n = 0; n < CHATS; n++)
    app.usage.record(MODEL, { prompt: 2000, completion: 300 }, { chatId: `c_${n}` })
  while (!existsSync(join(dataDir, 'search-index.json'))) await sleep(100)
}

/** The index of the chats is written about once in that time. */
async function writtenInAnHour(core: CoreProcess, dataDir: string): Promise<number> {
  await core.put('/api/secrets', { openrouterKey: 'bench' })
  await core.put('/api/settings', { toolsEnabled: false })
  const id = await newChat(core)
  const before = written(core)
  for (let n = 0; n < ANSWERS; n++) {
    await core.post(`/api/chats/${id}/send`, { text: `Steady 40 for ${ANSWER_SECONDS}` })
    const isOver = () => core.events.filter(({ type }) => type === 'msg.done').length > n
    while (!isOver()) await sleep(100)
  }
  const index = statSync(join(dataDir, 'index.json')).size
  return Math.round(((written(core) - before) * IN_AN_HOUR + index) / 1e6)
}

/** Bytes that went to the disk, as Linux counts them. */
const written = ({ child }: CoreProcess) =>
  Number(/^write_bytes: (\d+)/m.exec(readFileSync(`/proc/${child.pid}/io`, 'utf8'))![1])
