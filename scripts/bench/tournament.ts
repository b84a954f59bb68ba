/** What the person feels of the largest tournaments: the core, the model and the window are a process each. */
import { setTimeout as sleep } from 'node:timers/promises'
import type { CoreProcess } from '../../test/core-process.ts'
import { timed, withCore } from './agents.ts'
import { watch } from './frames.ts'
import { print } from './print.ts'
import { freshFolder, startModel } from './surroundings.ts'
import { buildInterface, showPage } from './window.ts'

const BRACKETS = 100
const SIZES = [8, 64]
const THINKING_MS = 1000
const LOOK_EVERY = 50

export async function benchTournament(): Promise<void> {
  using _model = await startModel('model.ts', String(THINKING_MS))
  process.env.BRENNIC_VOTE_TIMEOUT_MS = '-1'
  await using folder = await freshFolder()
  await buildInterface(folder.path)
  for (const size of SIZES) await withCore((core) => watchTournament(core, size), folder.path)
}

async function watchTournament(core: CoreProcess, contestants: number): Promise<void> {
  await using window = await showPage(core.url, core.token)
  await window.page.waitForSelector('#agents-panel')
  await window.page.evaluate(watch)
  const prompts = Array.from({ length: BRACKETS }, (_, index) => `Topic ${index}`)
  await core.post('/api/tools/run', { name: 'tournament', args: { goal: 'Look', prompts, contestants } })
  let slowestCall = 0
  while (!core.events.some(({ type }) => type === 'toast')) {
    slowestCall = Math.max(slowestCall, await timed(() => core.get('/api/agent-stats')))
    await sleep(LOOK_EVERY)
  }
  const { frames, seconds } = await window.page.evaluate(() => globalThis.watched())
  const { valid, matchesDone, fallbacks } = await core.event('tournament', ({ endedAt }) => !!endedAt)
  const work = `${valid} answers and ${matchesDone - fallbacks} verdicts in ${seconds.toFixed(0)} s`
  print(
    `a tournament of ${BRACKETS} × ${contestants}`,
    `${work}, ${(await core.load()).memoryMb} MB`,
    '600 MB',
  )
  print('  the slowest API call', `${slowestCall.toFixed(0)} ms`, '250 ms')
  print('  the window', `${(frames / seconds).toFixed(1)} frames a second`, 'at least 50')
}
