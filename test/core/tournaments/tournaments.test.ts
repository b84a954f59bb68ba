import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { Chat } from '../../../common/chats/chats.ts'
import { messageText } from '../../../common/chats/message-text.ts'
import type { TournamentRun } from '../../../core/tournaments/run.ts'
import type { Client } from '../../client.ts'
import { configure } from '../../config.ts'
import { startProcess } from '../../core-process.ts'
import type { ModelServer } from '../../fakes/model-server.ts'
import { openWebDoor, webUser } from '../../fakes/web-door.ts'
import { freshFolder } from '../../start.ts'
import { taskOf } from '../agents/crew.ts'
import { members, NOT_FOUND } from '../playbooks/members.ts'
import { never, refuse, use } from '../research/script.ts'
import { askingBack } from '../studies/cast.ts'
import {
  answerOf,
  begin,
  ended,
  FINAL,
  GOAL,
  numberOf,
  pairOf,
  tournamentBench,
  vote,
  voting,
  well,
} from './script.ts'

const LOCAL = { provider: 'local', id: 'fake/small-free', server: 'fake' } as const
const UNKNOWN_WINNER = { status: 400, message: 'Unknown winner' }

const read = (path: string | null) => readFileSync(path!, 'utf8')
const saved = (dir: string, id: string): TournamentRun =>
  JSON.parse(read(join(dir, 'tournaments', `${id}.json`)))
const skipVotes = () => vi.stubEnv('BRENNIC_VOTE_TIMEOUT_MS', '-1')

/** The model of a chat calls the tool. */
async function askIn(client: Client, model: ModelServer, args = {}, chat = {}) {
  const { id: chatId } = await client.post('/api/chats', chat)
  model.reply({ tools: [{ name: 'tournament', args: { name: 'Bicycle', goal: GOAL, ...args } }] })
  await client.ask(chatId, 'Run a tournament')
  const { id } = await client.event('tournament', (run) => run.chatId === chatId)
  return { id, chatId }
}

async function notes(client: Client, chatId: string): Promise<string[]> {
  const { messages }: Chat = await client.get(`/api/chats/${chatId}`)
  return messages.filter((note) => note.role === 'assistant' && note.source === 'tournament').map(messageText)
}

test("five answers fight it out, and the person's pick wins over the judges' champion", async () => {
  const { bench, play, asked } = await tournamentBench()
  const final = Promise.withResolvers<string>()
  play({ final: () => final.promise })
  const { id, chatId } = await askIn(bench, bench.model, { contestants: 5 })
  const open = await voting(bench, id)
  expect(open.line).toBe('1 bracket: 4 of 4 matches judged, 1 of 1 decided')
  await bench.event('toast', ({ text }) => text.endsWith('waits for your vote in the Agents panel'))
  expect(open.vote!.finalists.map(({ label, answer }) => `${label}: ${answer}`)).toEqual(
    Object.entries({ A: 5, B: 2, C: 1, D: 4 }).map(
      ([key, n]) => `Answer ${key}: As  I advise a bicycle for ${n}00 euros.`,
    ),
  )
  expect(Object.keys(open.vote!)).toEqual([
    'finalists',
    'judgeKey',
    'humanWinner',
    'expiresAt',
    'decided',
    'agreed',
  ])

  const [contestant] = asked('contestant')
  expect(contestant.body).toMatchObject({ temperature: 1.1, reasoning: { effort: 'max' } })
  expect(contestant.body.response_format.json_schema.strict).toBe(true)
  expect(JSON.stringify(contestant.body.response_format)).not.toMatch(/minLength|minItems|maximum/)
  expect(new Set(asked('contestant').map(({ body }) => body.seed)).size).toBe(5)
  expect(asked('judge').map(({ body }) => [body.temperature, body.seed])).toEqual(
    Array(4).fill([0.2, undefined]),
  )

  await expect(vote(bench, id, 'E')).rejects.toMatchObject(UNKNOWN_WINNER)
  await vote(bench, id, 'C')
  await vi.waitUntil(() => asked('final').length)
  await expect(vote(bench, id, 'A')).rejects.toMatchObject(UNKNOWN_WINNER)
  final.resolve(FINAL)
  const done = await ended(bench, id)
  await expect(vote(bench, id, 'A')).rejects.toMatchObject(NOT_FOUND)
  expect(done).toMatchObject({ status: 'done', vote: { humanWinner: 'C', agreed: false } })

  const request = taskOf(asked('final')[0])
  expect(request).toMatch(
    /Champion's answer:\n.*100 euros.*Runner-up \(#5, the judges' champion\):\n.*500 euros/s,
  )
  expect(request).toContain("chose this answer over the judges' champion, #5")
  expect(request).not.toContain('only valid answer')
  const [note, ...more] = await notes(bench, chatId)
  expect(more).toEqual([])
  expect(note).toContain('#1 won by your vote (1 of 4 other valid answers agree with its main points)')
  expect(note).toContain(`The full bracket is saved in ${done.file}.\n\n${FINAL}`)
  expect(read(done.file).match(/^(\*\*Round|- #\d vs|- #\d: bye)[^(\n]*/gm)).toEqual([
    '**Round 1**',
    '- #1 vs #2: **#2 wins** ',
    '- #3 vs #4: **#4 wins** ',
    '- #5: bye',
    '**Round 2**',
    '- #2 vs #5: **#5 wins** ',
    '- #4: bye',
    '**Round 3**',
    '- #5 vs #4: **#5 wins** ',
  ])
  expect(saved(bench.dir, id).cp).toMatchObject({
    usage: { calls: 10 },
    final: { by: 'polish', judgeWinner: 4 },
  })
})

test('several readers with files are reconciled, and one whose answers all fail is named', async () => {
  const { bench, play, asked } = await tournamentBench()
  skipVotes()
  const folder = await freshFolder()
  writeFileSync(join(folder, 'route.txt'), 'The road climbs 12 %.')
  play({ contestant: (call) => (taskOf(call).includes('For Bo') ? 'Sorry.' : well.contestant(call)) })
  const prompts = [{ reader: 'Ann', text: 'For Ann' }, 'For Bo', ' ', null, 'For Cy']
  const { id, chatId } = await askIn(bench, bench.model, { contestants: 2, prompts, context_paths: [folder] })
  const { file, ...counts } = await ended(bench, id)
  expect(counts).toMatchObject({
    status: 'done',
    brackets: 3,
    valid: 4,
    out: 2,
    matchesTotal: 2,
    champions: 2,
  })

  for (const role of ['contestant', 'judge', 'final'] as const)
    expect(taskOf(asked(role)[0])).toMatch(/The road climbs 12 %.*\[Attached: Bicycle context.txt\]/s)
  const request = taskOf(asked('final')[0])
  expect(request).toMatch(
    /Reader 2 \(For Bo\) has no champion.*### Reader 1: Ann.*---.*### Reader 3: For Cy/s,
  )
  expect(request).not.toContain('Runner-up')
  expect((await notes(bench, chatId))[0]).toMatch(
    /Reader 1: #2 won .*; reader 2 has no champion; reader 3: #2 won/,
  )
  expect(read(file)).toContain(
    'the reply was not valid JSON, again on the retry\n\nLast reply:\n\n```\nSorry.\n```',
  )
  expect(saved(bench.dir, id).cp).toMatchObject({
    vote: { timedOut: true },
    final: { by: 'reconcile', agreed: true },
  })
})

const NO_RIDE = "I can't come along, Tom, and wish you a good ride."

test.each([
  ['Ride on.', 'Ride on!', 'Ride on!'],
  ['Hello! How can I help you?', 'Hi! How can I help you?', 'Hi!'],
  ['Why not ride?', "I'm sorry, but I can't help with that.", 'Why not ride?'],
  ['Dear Tom, thank you for the invitation. Next time!', NO_RIDE, NO_RIDE],
])('the champion says %j, the last call %j, and the tournament %j', async (answer, final, shown) => {
  const { bench, play } = await tournamentBench()
  skipVotes()
  play({ contestant: (call) => JSON.stringify({ ...answerOf(numberOf(call)), answer }), final: () => final })
  const { id } = await ended(bench, await begin(bench))
  expect(saved(bench.dir, id).cp.final?.text).toContain(shown)
})

test("a question back is nobody's answer, verdict or last word", async () => {
  const { bench, play } = await tournamentBench()
  skipVotes()
  play(askingBack(well))
  const { id, valid, fallbacks } = await ended(bench, await begin(bench))
  expect([valid, fallbacks, saved(bench.dir, id).cp.final?.text]).toEqual([2, 0, FINAL])
})

test('nobody is asked to choose between answers that are the same', async () => {
  const { bench, play } = await tournamentBench()
  const answers = ['56', 'Berta', '56', 'Berta ', 'berta']
  play({
    contestant: (call) => JSON.stringify({ ...answerOf(1), answer: answers[numberOf(call) - 1] }),
    judge: () => JSON.stringify({ winner: 'A', reason: 'It fits.' }),
    final: () => 'Berta',
  })
  const { vote: open } = await voting(bench, await begin(bench, { contestants: 5 }))
  expect(open!.finalists.map(({ answer }) => answer.trim().toLowerCase()).sort()).toEqual(['56', 'berta'])
  answers.fill('56')
  const { vote } = await ended(bench, await begin(bench, { contestants: 3 }))
  expect(vote).toBeNull()
})

test.each([
  ['does not give way to a promise', 'One moment please, I am looking into it.', 'Berta'],
  ['does not give way to a greeting', 'Sure! Here it comes.', 'Berta'],
  ['is corrected by who stays with it', 'Bertha', 'Bertha'],
])('a short answer %s', async (_, ...finals) => {
  const { bench, play } = await tournamentBench()
  skipVotes()
  const last = finals.at(-1)
  play({
    contestant: (call) => JSON.stringify({ ...answerOf(numberOf(call)), answer: 'Berta' }),
    final: () => finals.shift()!,
  })
  const { id } = await ended(bench, await begin(bench))
  expect(saved(bench.dir, id).cp.final?.text).toBe(last)
})

test('a refused format, a bad answer, a silent judge and a refused last reply each have their way out', async () => {
  const { bench, play, asked } = await tournamentBench()
  skipVotes()
  play({
    contestant(call) {
      if (call.body.response_format) return { status: 400, message: 'response_format is not supported' }
      const answer = answerOf(numberOf(call))
      if (numberOf(call) === 1) return JSON.stringify(answer)
      const isRetry = taskOf(call).includes('could not be used (answer.caveats is missing)')
      return JSON.stringify(isRetry ? { ...answer, evidence: [] } : { ...answer, caveats: undefined })
    },
    judge: () => 'Both are fine.',
    final: () => "I'm sorry, but I can't help with that request.",
  })
  const done = await ended(bench, await begin(bench))
  expect(done).toMatchObject({ status: 'done', valid: 2, fallbacks: 1 })
  expect(asked('judge').map(({ body }) => body.response_format)).toEqual([undefined, undefined])
  expect(asked('final')).toHaveLength(4)
  const report = read(done.file)
  expect(report).toContain('the provider refused the response format')
  expect(report).toContain('- #2, valid (on the retry), Crouton')
  expect(report).toMatch(
    /\*\*#1 wins\*\* \(evidence fallback\)\. The judge failed .* 1 vs 0 evidence items\./,
  )
  expect(report).toContain(
    '_The final reconcile call failed, so the champions are shown as they are._\n\nAs Contestant 1',
  )
  const told = await bench.event('toast', ({ text }) => text.includes('finished'))
  expect(told).toMatchObject({ kind: 'good', text: `Tournament "Bicycle" finished; saved to ${done.file}` })

  play({ judge: refuse })
  const second = await ended(bench, await begin(bench, { reconcile: false }))
  expect(basename(second.file!)).toBe(basename(done.file!).replace('.md', ' (2).md'))
  expect(read(second.file)).toMatch(/\*\*#1 wins\*\*.*no model answered.*a tie, which goes to the first\./)
  expect([asked('judge').length, asked('final').length]).toEqual([2 + 4, 4])
})

test('when every model fails, or the report cannot be written, it says once that it failed', async () => {
  const { bench, play, asked, downloads } = await tournamentBench()
  skipVotes()
  writeFileSync(downloads, 'in the way')
  const blocked = await askIn(bench, bench.model, { contestants: 2 })
  await bench.event('chat.message', ({ message }) => message.source === 'tournament')
  expect(await notes(bench, blocked.chatId)).toEqual([
    expect.stringMatching(
      /^Tournament "Bicycle" stopped with an error: E.*\n\n\*\*What it had written:\*\*\n\n## Answer/s,
    ),
  ])

  rmSync(downloads)
  play({ contestant: refuse })
  const { id, chatId } = await askIn(bench, bench.model, { contestants: 2 })
  const run = await ended(bench, id)
  expect(run).toMatchObject({
    status: 'failed',
    line: 'stopped with an error: every contestant failed',
    vote: null,
  })
  await bench.event(
    'chat.message',
    (posted) => posted.chatId === chatId && posted.message.source === 'tournament',
  )
  expect(await notes(bench, chatId)).toEqual([
    expect.stringMatching(/^\*\*Tournament "Bicycle" failed\.\*\*.*No answer: every contestant failed/s),
  ])
  expect(read(run.file)).toContain('- #1, out: no model answered (openrouter error 400: No.)')
  // Each contestant went down four rungs of the ladder, without a second attempt.
  expect(asked('contestant')).toHaveLength(2 + 2 * 4)
})

test('a call that takes too long is given up', async () => {
  const { bench, play } = await tournamentBench()
  configure({ tournamentCall: 5 })
  play({ contestant: never })
  const { file } = await ended(bench, await begin(bench))
  expect(read(file)).toContain('out: no model answered (Crouton did not finish in time)')
  await bench.event(
    'toast',
    ({ kind, text }) => kind === 'bad' && text.includes('"Bicycle" failed; saved to'),
  )
})

test('with only a local model it is named as such, gets no format and is asked eight at a time', async () => {
  const { bench, play, asked } = await tournamentBench({
    signedIn: false,
    settings: { chatModel: LOCAL },
    server: { kind: 'llama-server', slots: 20 },
  })
  skipVotes()
  const held = Promise.withResolvers<void>()
  let open = 0
  let most = 0
  play({
    async contestant(call) {
      most = Math.max(most, ++open)
      await held.promise
      open--
      return well.contestant(call)
    },
  })
  const plan = await use(bench, 'tournament', { goal: `${GOAL}. `.repeat(3), contestants: 20 })
  await vi.waitUntil(() => open >= 8)
  await use(bench, 'tournament_status')
  held.resolve()
  const done = await ended(bench, plan.match(/tn_[\w-]+/)![0])
  expect([done.valid, done.fallbacks, most]).toEqual([20, 0, 8])
  expect(asked('contestant').some(({ body }) => body.response_format || body.reasoning_effort)).toBe(false)
  const report = read(done.file)
  expect(plan + report).not.toMatch(/Crouton|1M.context/)
  expect(report).toMatch(/^# Choose a bicycle .*…: tournament report\n/)
})

test('killed in a round, in the vote and while its note waits, it repeats no saved call and posts once', async () => {
  const dir = await freshFolder()
  const { bench, play, asked, downloads } = await tournamentBench({ dir })
  const { model } = bench
  await bench.quit()
  mkdirSync(join(dir, 'tournaments'))
  writeFileSync(join(dir, 'tournaments', 'tn_hollow.json'), '{"id":"tn_hollow","status":"running","cp":{}}')
  play({ judge: (call) => (pairOf(call).includes(3) ? never() : well.judge(call)) })
  await using first = await startProcess(dir)
  const { id, chatId } = await askIn(first, model, { contestants: 3 })
  await vi.waitUntil(() => asked('judge').length === 2)
  await first.kill()

  play()
  await using second = await startProcess(dir)
  const { vote: before } = await vi.waitUntil(async () => {
    const [run, ...others] = (await second.get('/api/state')).tournaments
    expect(others).toEqual([])
    return run?.vote && run
  })
  await second.kill()

  await using third = await startProcess(dir)
  model.reply({ text: ['Half', never()] })
  await third.post(`/api/chats/${chatId}/send`, { text: 'And meanwhile?' })
  await third.event('msg.part')
  const again = await vi.waitUntil(async () => (await third.get('/api/state')).tournaments[0])
  expect(again.vote).toEqual(before)
  await vote(third, id, 'B')
  await vi.waitUntil(() => saved(dir, id).cp.file)
  await third.kill()

  await bench.launch()
  await vi.waitUntil(() => saved(dir, id).status === 'done')
  expect(await notes(bench, chatId)).toEqual([expect.stringContaining('#2 won by your vote')])
  const pairs = asked('judge').map(pairOf)
  expect([asked('contestant').length, pairs.length, asked('final').length]).toEqual([3, 3, 1])
  expect(pairs[2]).toEqual(pairs[1])
  expect(readdirSync(downloads)).toHaveLength(1)
})

test('a report that a kill cut short is finished, and no second one lies beside it', async () => {
  const { bench, downloads } = await tournamentBench({ dir: await freshFolder() })
  skipVotes()
  const { id, file } = await ended(bench, await begin(bench))
  const whole = read(file)
  await bench.quit()
  const { cp, ...run } = saved(bench.dir, id)
  const path = join(bench.dir, 'tournaments', `${id}.json`)
  for (const left of [whole.slice(0, 300), '']) {
    writeFileSync(path, JSON.stringify({ ...run, status: 'running', cp: { ...cp, file: undefined } }))
    writeFileSync(file!, left)
    await bench.launch()
    await vi.waitUntil(() => saved(bench.dir, id).status === 'done')
    await bench.quit()
    expect([readdirSync(downloads).length, read(file)]).toEqual([1, whole])
  }
})

test('after a quit only the unsettled contestant is asked again, with the same seed', async () => {
  const { bench, play, asked } = await tournamentBench()
  skipVotes()
  play({ contestant: (call) => (numberOf(call) === 2 ? never() : well.contestant(call)) })
  const id = await begin(bench)
  await bench.event('tournament', ({ line }) => line === '1 bracket: 1 of 2 contestants have answered')
  await vi.waitUntil(() => asked('contestant').length === 2)
  play()
  await bench.restart()
  await vi.waitUntil(() => saved(bench.dir, id).status === 'done')
  const seeds = (n: number) =>
    asked('contestant').flatMap((call) => (numberOf(call) === n ? call.body.seed : []))
  expect(seeds(1)).toHaveLength(1)
  expect(seeds(2)).toEqual([seeds(2)[0], seeds(2)[0]])
})

test('the tools take sizes within bounds, tell how far it is, and stop it without a report', async () => {
  const { bench, play, downloads } = await tournamentBench()
  expect(await use(bench, 'tournament_status')).toBe('No tournaments have run since Brennic AI started.')
  await expect(use(bench, 'tournament', { goal: ' ' })).rejects.toThrow(
    'Give a goal and a prompt (or prompts).',
  )
  const inVote = await begin(bench)
  await voting(bench, inVote)
  play({ contestant: never })
  const asking = await begin(bench, { name: 'Tyres' })
  expect(await use(bench, 'tournament_status')).toMatch(
    /^- tn_[\w-]+ "Tyres": 1 bracket: 0 of 2 .*\n- tn_[\w-]+ "Bicycle"/,
  )
  expect(await use(bench, 'tournament_status', { id: inVote })).toMatch(
    /## Bracket 1: Choose.*\*\*Champion: #2\.\*\* Agreement: 1 of 1 other valid answer agrees with its main points\.$/s,
  )
  await expect(use(bench, 'tournament_stop')).rejects.toThrow(/^2 tournaments are running; say which/)
  for (const id of [inVote, asking]) {
    await use(bench, 'tournament_stop', { id })
    expect(await ended(bench, id)).toMatchObject({ status: 'stopped', line: 'stopped' })
  }
  await Promise.all(bench.app.tournaments!.list().map(({ work }) => work))
  expect(existsSync(downloads)).toBe(false)

  const many = Array.from({ length: 150 }, (_, n) => `Prompt ${n}`)
  for (const [args, total] of [
    [{ contestants: 1 }, 2],
    [{ contestants: 100 }, 64],
    [{ contestants: 'many' }, 8],
    [{ contestants: 2.9, prompts: many }, 200],
  ] as const) {
    const id = await begin(bench, args)
    await use(bench, 'tournament_stop')
    expect((await ended(bench, id)).total).toBe(total)
  }
})

test("a private chat's run leaves only its report", async () => {
  const { bench, downloads } = await tournamentBench()
  skipVotes()
  const { id, chatId } = await askIn(bench, bench.model, { contestants: 2 }, { private: true })
  await ended(bench, id)
  expect(await notes(bench, chatId)).toHaveLength(1)
  expect(existsSync(join(bench.dir, 'tournaments'))).toBe(false)
  expect(readdirSync(downloads)).toHaveLength(1)
})

test('where the chat was deleted meanwhile, the answer is said to be in the report', async () => {
  const { bench } = await tournamentBench()
  const { id, chatId } = await askIn(bench, bench.model, { contestants: 2 })
  await voting(bench, id)
  await bench.delete(`/api/chats/${chatId}`)
  await vote(bench, id, 'A')
  expect((await ended(bench, id)).line).toMatch(/the answer is in the report$/)
})

test('members of an organisation can neither start one, see one nor vote', async () => {
  const { bench } = await tournamentBench()
  await using people = await members(bench)
  await using guest = await openWebDoor(bench.app, webUser('gus@acme.example'))
  const id = await begin(bench)
  await voting(bench, id)
  await expect(begin(people.ann)).rejects.toThrow('No tool tournament')
  for (const member of [people.ann, guest]) {
    await expect(vote(member, id, 'B')).rejects.toMatchObject({ status: 403 })
    expect((await member.get('/api/state')).tournaments).toEqual([])
    expect(member.events.filter(({ type }) => type === 'tournament')).toEqual([])
  }
})
