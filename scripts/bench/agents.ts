/** What thousands of agents cost, and what the person feels of them meanwhile: three processes. */
import { randomBytes } from 'node:crypto'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { Agent, request } from 'undici'
import { config } from '../../core/config.ts'
import { type CoreProcess, startProcess } from '../../test/core-process.ts'
import { watch } from './frames.ts'
import { print } from './print.ts'
import { freshFolder, newChat, startModel } from './surroundings.ts'
import { buildInterface, showPage } from './window.ts'

const AGENTS = 3000
const STEPS = 3
const THINKING_MS = 500
const PICTURE_AGENTS = 1500
const PICTURE_BYTES = 1_000_000
const LOOK_EVERY = 100
const PATIENCE = 300_000

export async function benchAgents(): Promise<void> {
  using _model = await startModel('model.ts', String(THINKING_MS))
  const bare = await bareRequests()
  const { took, state, memoryMb, slowestCall, firstWord } = await withCore((core) => runSwarm(core, AGENTS))
  const times = `${seconds(took)}, bare requests ${seconds(bare)}: × ${(took / bare).toFixed(1)}`
  print(`${AGENTS} agents of ${STEPS} steps`, times, 'at most × 4')
  print('  meanwhile the core takes', `${memoryMb} MB`, '600 MB')
  print('  the slowest API call', `${slowestCall.toFixed(0)} ms`, '250 ms')
  print("  the slowest first word in the person's chat", `${firstWord.toFixed(0)} ms`, '250 ms')
  print('  the state with all of them', `${state.toFixed(0)} ms`, '250 ms')
  await benchPanel()

  const shared = await withCore(async (core) => runSwarm(core, PICTURE_AGENTS, [await uploadPicture(core)]))
  print(`${PICTURE_AGENTS} agents share a picture of 1 MB`, `${shared.memoryMb} MB`, '600 MB')
}

/** What the person presses, once the swarm's card is there, to get each view. */
const VIEWS = {
  'its rows': ['::-p-text(Hide steering)', '::-p-text(Show all)'],
  'its graph': ['::-p-text(Hide steering)', '::-p-text(Graph)', '[aria-label^="area:"]'],
}

async function benchPanel(): Promise<void> {
  await using folder = await freshFolder()
  const distDir = folder.path
  await buildInterface(distDir)
  for (const [view, presses] of Object.entries(VIEWS)) {
    const { frames, seconds, blocked } = await withCore((core) => watchSwarm(core, presses), distDir)
    const value = `${(frames / seconds).toFixed(1)} frames a second, blocked for ${blocked.toFixed(0)} ms`
    print(`  the window, with the panel open on ${view}`, value, 'at least 50')
  }
}

async function watchSwarm(core: CoreProcess, presses: string[]) {
  await using window = await showPage(core.url, core.token)
  const { page } = window
  await page.waitForSelector('#agents-panel')
  await page.evaluate(watch)
  await core.post('/api/swarms', swarmOf(AGENTS))
  for (const selector of presses) await (await page.waitForSelector(`#agents-panel ${selector}`))!.click()
  await core.event('toast', undefined, PATIENCE)
  // Frames count until the window has caught up.
  await page.waitForSelector('[aria-label="100% of agents finished"]')
  return await page.evaluate(() => globalThis.watched())
}

export async function withCore<T>(measure: (core: CoreProcess) => Promise<T>, distDir?: string): Promise<T> {
  await using folder = await freshFolder()
  const dir = folder.path
  // What the agents read with their tool; and their export must not land among the person's downloads.
  await mkdir(join(dir, 'tool-results'))
  await writeFile(join(dir, 'tool-results', 'notes.txt'), 'A note. '.repeat(100))
  const { HOME, USERPROFILE } = process.env
  process.env.HOME = process.env.USERPROFILE = dir
  await using core = await startProcess(dir, distDir)
  Object.assign(process.env, { HOME, USERPROFILE })
  await core.put('/api/secrets', { openrouterKey: 'bench' })
  return await measure(core)
}

async function uploadPicture(core: CoreProcess): Promise<string> {
  const body = Buffer.concat([Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'), randomBytes(PICTURE_BYTES)])
  const headers = { 'content-type': 'image/png' }
  const reply = await core.fetch('/api/upload?name=plan.png', { method: 'POST', body, headers })
  return ((await reply.json()) as { id: string }).id
}

function swarmOf(count: number) {
  const areas = Array.from({ length: count }, (_, index) => `Topic ${index}`)
  return { name: 'Bench', goal: 'Look', count, areas, tools: ['web'], reconcile: false }
}

async function runSwarm(core: CoreProcess, count: number, attachmentIds: string[] = []) {
  await firstWord(core)
  let done = 0
  const most = { memoryMb: 0, slowestCall: 0, firstWord: 0 }
  const keepLooking = async (figure: keyof typeof most, look: () => Promise<number>) => {
    while (!isOver) {
      most[figure] = Math.max(most[figure], await look())
      await sleep(LOOK_EVERY)
    }
  }

  let isOver = false
  const looks = [
    keepLooking('memoryMb', async () => (await core.load()).memoryMb),
    keepLooking('slowestCall', () => timed(() => core.get('/api/agent-stats'))),
    keepLooking('firstWord', () => firstWord(core)),
  ]
  core.onEvent = ({ type, data }) => {
    if (type === 'agent.status' && data.status === 'done') done++
  }
  const took = await timed(async () => {
    await core.post('/api/swarms', { ...swarmOf(count), attachmentIds })
    await core.event('toast', undefined, PATIENCE)
  })
  isOver = true
  await Promise.all(looks)
  if (done < count) throw new Error(`Only ${done} of ${count} agents finished.`)
  const state = await timed(async () => (await core.fetch('/api/state')).arrayBuffer())
  return { took, state, ...most }
}

async function firstWord(core: CoreProcess): Promise<number> {
  const id = await newChat(core)
  return timed(() =>
    Promise.all([
      core.post(`/api/chats/${id}/send`, { text: 'Hello', toolsOn: false }),
      core.event('msg.delta', ({ chatId }) => chatId === id),
    ]),
  )
}

/** The least that a client can do: the same number of requests, each read and parsed. */
async function bareRequests(): Promise<number> {
  const dispatcher = new Agent()
  const work = async () => {
    const messages = [{ role: 'system', content: 'An instruction. '.repeat(300) }]
    for (let step = 0; step < STEPS; step++) {
      const reply = await request(config.openrouterApi, {
        method: 'POST',
        body: JSON.stringify({ messages }),
        dispatcher,
      })
      for (const event of (await reply.body.text()).split('\n\n').slice(0, -2))
        JSON.parse(event.slice('data: '.length))
      messages.push({ role: 'tool', content: 'A note. '.repeat(100) })
    }
  }
  const took = await timed(() => Promise.all(Array.from({ length: AGENTS }, work)))
  await dispatcher.close()
  return took
}

export async function timed(work: () => Promise<unknown>): Promise<number> {
  const started = performance.now()
  await work()
  return performance.now() - started
}

const seconds = (ms: number) => `${(ms / 1000).toFixed(1)} s`
