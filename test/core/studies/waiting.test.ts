import { expect, test } from 'vitest'
import { configure } from '../../config.ts'
import type { Bench } from '../../start.ts'
import * as bids from '../bids/script.ts'
import * as research from '../research/script.ts'
import * as tournaments from '../tournaments/script.ts'

const chatModel = { provider: 'local', id: 'fake/small-free', server: 'fake' } as const
const LOCAL = { signedIn: false, localWindow: 256_000, settings: { chatModel } }
const REASON = '(waiting: The local model server (Fake server, '

/** What a window is told that opens now. */
const shown = async (bench: Bench) => {
  const { tournaments, bids } = await bench.get('/api/state')
  const { reports } = await bench.get('/api/research')
  const [{ line, stage }] = [...tournaments, ...bids, ...reports]
  return `${stage} ${line}`
}

test.for([
  ['tournament', () => tournaments.tournamentBench(LOCAL), tournaments.begin, tournaments.voting],
  ['bid pack', () => bids.bidBench(LOCAL), bids.begin, bids.ended],
] as const)('a %s tells every window that it waits for its model, and goes on', async (study) => {
  const [, open, begin, ended] = study
  const { bench } = await open()
  bench.app.models.retryDelay = () => 100
  const comeBack = await bench.model.goAway()
  const id = await begin(bench)
  await expect.poll(() => shown(bench)).toContain(REASON)
  await comeBack()
  await ended(bench, id)
  expect(await shown(bench)).not.toContain('(waiting')
})

test('research tells so also while its agents wait', async () => {
  configure({ stagePoll: 50 })
  const { bench, play, asked } = await research.researchBench(LOCAL)
  bench.app.models.retryDelay = () => 2000
  play({ researcher: research.never })
  const run = await research.planned(bench)
  await research.allow(bench, run)
  await expect.poll(() => asked('researcher').length).toBeGreaterThan(0)
  const comeBack = await bench.model.goAway()
  await expect.poll(() => shown(bench)).toMatch(/^researching sources \(waiting: /)
  play()
  await comeBack()
  expect(await research.ended(bench, run.id)).toMatchObject({ status: 'done', sources: 3 })
})
