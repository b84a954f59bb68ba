/** The three indexes at their full size, and how long they hold the core meanwhile. */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as sleep } from 'node:timers/promises'
import { createApp } from '../../core/app.ts'
import { fakeBridge } from '../../test/fakes/bridge.ts'
import { print } from './print.ts'
import { freshFolder } from './surroundings.ts'
import { answer, question } from './window.ts'

export const CHATS = 10_000
const EXCHANGES = 4
const FILES = 2000
const FILE_LINES = 300
const VOCABULARY = 100_000
const NAMES = { folders: 5000, each: 30 }
const LOOK_EVERY = 10

const word = (rank: number) => (((rank * 7919) % 1_000_003) + 2000).toString(36)
/** As in a language, the nth word is about n times as rare as the first. */
export const words = (count: number) =>
  Array.from({ length: count }, () => word(Math.floor(VOCABULARY ** Math.random()))).join(' ')

const QUERIES = [
  word(1),
  `${word(1)} ${word(2)}`,
  `${word(3)} ${word(40).slice(0, 3)}`,
  word(50_000),
  'assistant',
]

export async function timed(work: () => Promise<unknown>) {
  const delay = monitorEventLoopDelay({ resolution: 1 })
  delay.enable()
  await sleep(LOOK_EVERY)
  const start = performance.now()
  await work()
  const took = performance.now() - start
  await sleep(LOOK_EVERY)
  delay.disable()
  return {
    took,
    text: `${(took / 1000).toFixed(1)} s, the core held for ${(delay.max / 1e6).toFixed(0)} ms at most`,
  }
}

async function slowest(queries: string[], search: (query: string) => Promise<unknown>): Promise<string> {
  const times: number[] = []
  for (const query of queries) times.push((await timed(() => search(query))).took)
  return `${Math.max(...times).toFixed(0)} ms`
}

export async function launch(dataDir: string) {
  const app = await createApp({ dataDir, bridge: fakeBridge(), port: 0 })
  return Object.assign(app, { [Symbol.asyncDispose]: () => app.shutdown() })
}

export function writeChats(dataDir: string): void {
  mkdirSync(join(dataDir, 'chats'))
  for (let n = 0; n < CHATS; n++) {
    const [id, time] = [`c_${n}`, Date.now() - Math.floor(Math.random() * 1e10)]
    const messages = Array.from({ length: EXCHANGES }, (_, at) => [
      question(`q${at}`, words(25), time),
      answer(`a${at}`, words(200), time),
    ]).flat()
    const chat = { id, title: words(4), createdAt: time, updatedAt: time, messages }
    writeFileSync(join(dataDir, 'chats', `${id}.json`), JSON.stringify(chat))
  }
}

export async function benchSearch(): Promise<void> {
  await using folder = await freshFolder()
  const dataDir = folder.path
  writeChats(dataDir)
  const wanted = '10 s, 100 ms'
  {
    await using app = await launch(dataDir)
    const built = await timed(() => app.search.search(word(1)))
    print(`Search over ${CHATS} chats of ${2 * EXCHANGES} messages: the first build`, built.text, wanted)
    const saved = await timed(async () => {
      while (!existsSync(join(dataDir, 'search-index.json'))) await sleep(LOOK_EVERY)
    })
    print('  saving the index', saved.text, '100 ms')
    print(
      '  the slowest search',
      await slowest(QUERIES, (query) => app.search.search(query, { limit: 50 })),
      '50 ms',
    )
  }
  await using app = await launch(dataDir)
  print(
    '  the first search after a restart',
    (await timed(() => app.search.search(word(1)))).text,
    '1 s, 100 ms',
  )
}

export async function benchLibraries(): Promise<void> {
  await using fresh = await freshFolder()
  const folder = fresh.path
  const shelf = join(folder, 'shelf')
  mkdirSync(shelf)
  for (let n = 0; n < FILES; n++) {
    writeFileSync(join(shelf, `${n}.md`), Array.from({ length: FILE_LINES }, () => words(14)).join('\n'))
  }
  await using app = await launch(join(folder, 'data'))
  const { knowledge } = app
  const { id } = knowledge.create(null, { name: 'Shelf', paths: [shelf] })
  const { text } = await timed(() => knowledge.reindex(id))
  print(
    `Indexing a library of ${FILES} files, ${Math.round(knowledge.get(id)!.bytes / 1e6)} MB`,
    text,
    '100 ms',
  )
  writeFileSync(join(shelf, '7.md'), 'changed')
  print('  finding one changed file', (await timed(() => knowledge.checkForChanges())).text, '100 ms')
  print(
    '  the slowest question',
    await slowest([words(8), words(30)], (query) => knowledge.search(query)),
    '',
  )
}

export async function benchFileNames(): Promise<void> {
  await using fresh = await freshFolder()
  const folder = fresh.path
  const [home, dataDir] = [join(folder, 'home'), join(folder, 'data')]
  for (let n = 0; n < NAMES.folders; n++) {
    const place = join(home, `shelf ${n % 50}`, `${words(2)} ${n}`)
    mkdirSync(place, { recursive: true })
    for (let at = 0; at < NAMES.each; at++) writeFileSync(join(place, `${words(4)} ${at}.pdf`), '')
  }
  {
    await using app = await launch(dataDir)
    const index = app.fileIndex!
    await index.setRoots([home])
    const built = await timed(() => index.rebuild())
    print(`Indexing ${(await index.status()).progress.files} file names`, built.text, '10 s, 100 ms')
    const queries = ['', word(1)[0], word(1), 'invocie2024', words(4), 'pdf']
    print('  the slowest search', await slowest(queries, (query) => index.search(query)), '300 ms')
    print(
      '  all of them at once',
      (await timed(() => Promise.all(queries.map((query) => index.search(query))))).text,
      '100 ms',
    )
    print('  excluding a folder', (await timed(() => index.exclude(join(home, 'shelf 7')))).text, '100 ms')
  }
  await using app = await launch(dataDir)
  print(
    '  the first search after a restart',
    (await timed(() => app.fileIndex!.search(word(1)))).text,
    '100 ms',
  )
}
