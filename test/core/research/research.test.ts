import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { Chat } from '../../../common/chats/chats.ts'
import { messageText } from '../../../common/chats/message-text.ts'
import { createTenantApp } from '../../../core/organisation.ts'
import type { Client } from '../../client.ts'
import { configure } from '../../config.ts'
import { startProcess } from '../../core-process.ts'
import type { ReceivedRequest } from '../../fakes/http-server.ts'
import type { ModelServer } from '../../fakes/model-server.ts'
import { openWebDoor, webUser } from '../../fakes/web-door.ts'
import { freshFolder } from '../../start.ts'
import { allAgents, taskOf, toolsOf } from '../agents/crew.ts'
import { members, NOT_FOUND } from '../playbooks/members.ts'
import {
  allow,
  ended,
  finished,
  hasResult,
  never,
  planned,
  QUESTIONS,
  questionOf,
  REPORT,
  refuse,
  researchBench,
  use,
} from './script.ts'

const LOCAL = { provider: 'local', id: 'fake/small-free', server: 'fake' } as const

const read = (...path: string[]) => readFileSync(join(...path), 'utf8')

/** The model of a chat calls the tool. */
async function askIn(client: Client, model: ModelServer, chat = {}) {
  const { id: chatId } = await client.post('/api/chats', chat)
  model.reply({ tools: [{ name: 'deep_research', args: { name: 'Heat pump', goal: 'Worth it?' } }] })
  await client.ask(chatId, 'Look into heat pumps')
  return { ...(await client.event('research', (run) => run.chatId === chatId && !!run.approvalId)), chatId }
}

async function notes(client: Client, chatId: string): Promise<string[]> {
  const { messages }: Chat = await client.get(`/api/chats/${chatId}`)
  return messages
    .filter((note) => note.role === 'assistant' && note.source === 'deep-research')
    .map(messageText)
}
const noted = (client: Client) =>
  client.event('chat.message', ({ message }) => message.source === 'deep-research')

test.each([
  ['the router', {}],
  ['only a local model', { signedIn: false, localWindow: 256_000, settings: { chatModel: LOCAL } }],
])('with %s an allowed plan becomes a report that cites only what was seen', async (_, options) => {
  const { bench, site, downloads, asked } = await researchBench(options)
  const run = await askIn(bench, bench.model)
  const { summary } = await bench.event('approval.request')
  expect(summary).toContain(`Questions:\n1. ${QUESTIONS[0]}\n2.`)
  expect([asked('researcher'), site.requests]).toEqual([[], []])

  await allow(bench, run)
  const { report, file, dossier } = await ended(bench, run.id)
  await noted(bench)
  expect(await notes(bench, run.chatId)).toEqual([
    `**Deep research finished: 3 sources, 2 verified claims, 1 conflicts.**\n\n${report}`,
  ])
  expect(dossier.map(({ n, url, status, backers }) => [n, url, status, backers])).toEqual([
    [1, `${site.origin}/radiators`, 'verified', 2],
    [2, `${site.origin}/cost`, 'verified', 2],
    [3, `${site.origin}/noise`, 'disputed', 1],
  ])
  expect(report).not.toMatch(/invented|\[7\]/i)
  expect(report).toMatch(/## Limitations\n\nSee the dossier below.\n\n## Bibliography\n\n\[1\] Energy Advice/)
  expect(readdirSync(downloads)).toEqual([expect.stringMatching(/^Heat pump deep research \(.{10}\)$/)])
  expect([read(file!, 'report.md'), read(file!, 'versions/v1/report.md')]).toEqual([report, report])
  expect(await (await bench.fetch(`/api/research/${run.id}/export?format=html`)).text()).toBe(
    read(file!, 'report.html'),
  )

  await bench.restart()
  expect(await use(bench, 'deep_research_status')).toMatch(
    /"Heat pump": done, 3 sources, 2 verified claims, version 1.*saved in/,
  )
})

test('an edited plan is followed; a denied, stopped or deleted one researches nothing', async () => {
  const { bench, asked } = await researchBench()
  const [denied, stopped, deleted, edited] = await Promise.all(
    ['A', 'B', 'C', 'D'].map((name) => planned(bench, name)),
  )
  await bench.post(`/api/approvals/${denied.approvalId}`, { decision: 'deny' })
  await bench.post(`/api/research/${stopped.id}/stop`)
  expect(await bench.delete(`/api/research/${deleted.id}`)).toEqual({ ok: true })
  await bench.post(`/api/research/${edited.id}/plan`, { text: ' \n' })
  expect(await ended(bench, denied.id)).toMatchObject({ status: 'stopped', stage: 'plan denied' })
  expect(bench.app.approvals.list().map(({ id }) => id)).toEqual([edited.approvalId])
  expect((await bench.get('/api/research')).reports).toMatchObject([{ name: 'D' }])
  const isKept = () => readdirSync(join(bench.dir, 'deep-research')).includes(`${deleted.id}.json`)
  expect(isKept()).toBe(false)

  await bench.post(`/api/research/${edited.id}/plan`, {
    text: '1. A cost?\n2) B noise?\n\n3.5 kW for tenants',
  })
  await ended(bench, edited.id)
  expect([...new Set(asked('researcher').map(questionOf))].sort()).toEqual([
    '3.5 kW for tenants',
    'A cost?',
    'B noise?',
  ])
})

test('what was removed comes back: a report as it was, and only one that was under way goes on', async () => {
  const { bench, play, asked } = await researchBench()
  const { id, ...report } = await finished(bench)
  const bringBack = (of: string) => bench.post(`/api/research/${of}/bring-back`)
  await bench.delete(`/api/research/${id}`)
  await bringBack(id)
  await expect(bringBack(id)).rejects.toMatchObject({ status: 404 })
  await bench.restart()
  expect(await bench.get(`/api/research/${id}`)).toEqual({ id, ...report })

  const [plans, searches] = [asked('planner').length, asked('researcher').length]
  play({ researcher: (call) => (questionOf(call) === QUESTIONS[0] ? never() : refuse()) })
  const running = await planned(bench, 'Running')
  await allow(bench, running)
  await expect.poll(() => asked('researcher').length).toBeGreaterThan(searches)
  const stopped = await planned(bench, 'Stopped')
  await bench.post(`/api/research/${stopped.id}/stop`)
  await bench.delete(`/api/research/${stopped.id}`)
  expect(await bringBack(stopped.id)).toMatchObject({ status: 'stopped' })

  await bench.delete(`/api/research/${running.id}`)
  play()
  expect(await bringBack(running.id)).toMatchObject({ status: 'running', error: null })
  await expect
    .poll(() => bench.get(`/api/research/${running.id}`))
    .toMatchObject({ status: 'done', version: 1 })
  expect(asked('planner')).toHaveLength(plans + 2)
})

test('a page counts as seen deep in a long result, but not when its fetch failed or it was only searched for', async () => {
  const { bench, site, play } = await researchBench()
  configure({ duckDuckGo: site.origin, bing: site.origin })
  const [linked, missing, asked] = [
    'https://far.example/a_(b)',
    `${site.origin}/missing`,
    'https://asked.example/x',
  ]
  site.on(
    'GET /long',
    (_, res) =>
      void res
        .writeHead(200, { 'content-type': 'text/plain' })
        .end(`${'Words. '.repeat(900)}(See ${linked}.)`),
  )
  site.on(
    'GET /missing',
    (_, res) => void res.writeHead(404, { 'content-type': 'text/html' }).end('<p>Gone</p>'),
  )
  const gone = { title: 'Gone', status: 404, html: '<p>Gone</p>', text: 'Gone' }
  bench.bridge.renderPage = async (url) => ({ url, ...gone })
  const tools = [
    { name: 'web_fetch', args: { url: `${site.origin}/long` } },
    { name: 'web_fetch', args: { url: missing } },
    { name: 'web_search', args: { query: asked } },
  ]
  const items = [linked, missing, asked].map((sourceUrl) => ({
    claim: 'So.',
    quote: 'Words. Words.',
    sourceUrl,
  }))
  play({
    planner: () => 'No plan.',
    researcher: (call) => (hasResult(call) ? JSON.stringify({ items }) : { tools }),
  })
  expect((await finished(bench)).dossier.map(({ url }) => url)).toEqual([linked])
})

const NOTHING_FOUND = ['{"items": []}', "I'm sorry, but I can't help without the web."]

test.each(NOTHING_FOUND)('where no search engine answers, the run says why at once: %s', async (reply) => {
  const { bench, site, play } = await researchBench()
  configure({ duckDuckGo: site.origin, bing: site.origin })
  for (const door of ['POST /html/', 'GET /search'])
    site.on(door, (_, res) => void res.writeHead(403, { 'content-type': 'text/html' }).end('<p>No</p>'))
  const search = { tools: [{ name: 'web_search', args: { query: 'heat pumps' } }] }
  play({ researcher: (call) => (hasResult(call) ? reply : search) })
  expect(await finished(bench)).toMatchObject({
    status: 'failed',
    error: expect.stringMatching(/^No sources were found: no search engine could be asked \(.*HTTP 403/),
  })
  expect(await allAgents(bench)).toHaveLength(QUESTIONS.length)
})

test('a model that only greets is named as the reason, not the web', async () => {
  const { bench, play } = await researchBench()
  play({ researcher: () => 'Good afternoon!' })
  expect(await finished(bench)).toMatchObject({
    status: 'failed',
    error: 'No sources were found: the model answered "Good afternoon!"',
  })
})

test('searches that a restart cut off say nothing about the web: they are done again', async () => {
  const { bench, site, play, well } = await researchBench()
  const stuck = Promise.withResolvers<object>()
  site.on('GET /stuck', () => stuck.promise)
  play({ researcher: () => ({ tools: [{ name: 'web_fetch', args: { url: `${site.origin}/stuck` } }] }) })
  const run = await planned(bench)
  await allow(bench, run)
  await vi.waitUntil(() => site.requests.length === QUESTIONS.length)
  const wasCutOff = ({ body }: ReceivedRequest) => JSON.stringify(body.messages).includes('/stuck')
  play({ researcher: (call) => (wasCutOff(call) ? '{"items": []}' : well.researcher(call)) })
  await bench.quit()
  stuck.resolve({})
  await bench.launch()
  await expect.poll(() => bench.get(`/api/research/${run.id}`)).toMatchObject({ status: 'done', sources: 3 })
})

test('a run without a name is called after its goal, on one line', async () => {
  const { bench } = await researchBench()
  await use(bench, 'deep_research', { goal: 'Is it worth it? '.repeat(9) })
  expect(await use(bench, 'deep_research_status')).toMatch(/^- \S+ "Is it worth it\? [\w ?]+…": .*$/)
})

test('files of this PC reach the researchers as one pack, with the tools to read more', async () => {
  const { bench, play, asked } = await researchBench()
  const folder = await freshFolder()
  writeFileSync(join(folder, 'flat.txt'), 'The flat has 68 square metres.')
  play({ researcher: never })
  await use(bench, 'deep_research', { goal: 'Worth it?', context_paths: [folder] })
  await allow(bench, await bench.event('research', (run) => !!run.approvalId))
  const call = await vi.waitUntil(() => asked('researcher')[0])
  expect(taskOf(call)).toContain('68 square metres')
  expect(toolsOf(call)).toEqual(expect.arrayContaining(['web_fetch', 'read_file']))
  expect(toolsOf(call)).not.toContain('write_file')
})

test('without a writer the claims are the report; when every model fails, it says that it failed', async () => {
  const { bench, play, downloads } = await researchBench()
  const excuse = `I am sorry, but I cannot help with this. ${'Please ask me something else. '.repeat(5)}`
  play({ verifier: refuse, writer: () => excuse })
  const plain = await finished(bench)
  expect(plain).toMatchObject({ status: 'done', sources: 4, claims: 4, isUnchecked: true })
  expect(plain.report).toContain('No model could write this report (')

  play({ researcher: refuse, writer: refuse })
  const run = await askIn(bench, bench.model)
  await allow(bench, run)
  await noted(bench)
  expect(await ended(bench, run.id)).toMatchObject({ status: 'failed', file: null })
  expect(await notes(bench, run.chatId)).toEqual([
    expect.stringMatching(/stopped with an error: No sources were found: .*No\./),
  ])
  expect(readdirSync(downloads)).toHaveLength(1)

  play({ planner: refuse })
  await use(bench, 'deep_research', { name: 'Unplanned', goal: 'Worth it?' })
  const unplanned = await bench.event(
    'research',
    ({ name, status }) => name === 'Unplanned' && status !== 'running',
  )
  expect(unplanned).toMatchObject({
    status: 'failed',
    plan: null,
    error: expect.stringMatching(/^No model answers: .*No\./),
  })
})

test('what could not be answered or checked is named in the note, the report and the library', async () => {
  const { bench, play, well, asked } = await researchBench()
  const isLost = (question: string) => /noise|grants/.test(question)
  play({ researcher: (call) => (isLost(questionOf(call)) ? '{}' : well.researcher(call)), verifier: refuse })
  const run = await askIn(bench, bench.model)
  await allow(bench, run)
  const { report, unanswered } = await ended(bench, run.id)
  const lost = QUESTIONS.filter(isLost)
  expect(unanswered).toEqual(lost)
  const named = `**Not answered, since nothing was found:**\n\n- ${lost[0]}\n- ${lost[1]}\n\n`
  await noted(bench)
  expect(await notes(bench, run.chatId)).toEqual([
    `**Deep research finished: 2 sources, 2 unverified claims, 0 conflicts.**\n\n${named}${report}`,
  ])
  expect(report).toContain(`${named}## Bibliography`)
  expect(taskOf(asked('writer')[0])).toContain(`leave them unanswered: ${lost.join(' | ')}`)
  await use(bench, 'deep_research_expand', { id: run.id, section: 'Limitations' })
  expect((await bench.get(`/api/research/${run.id}`)).report.split(named)).toHaveLength(2)
  expect(await use(bench, 'deep_research_status')).toContain(
    `2 unverified claims, nothing found for: ${lost[0]}`,
  )

  play()
  await use(bench, 'deep_research_refresh', { id: run.id })
  expect(await bench.get(`/api/research/${run.id}`)).toMatchObject({ unanswered: [], isUnchecked: false })
})

test('killed while it asks, while it researches and while its note waits, it repeats nothing and posts once', async () => {
  const dir = await freshFolder()
  const { bench, play, well, asked, downloads } = await researchBench({ dir })
  const { model } = bench
  await bench.quit()
  play({ researcher: (call) => (questionOf(call).includes('cost') ? never() : well.researcher(call)) })
  await using first = await startProcess(dir)
  const { id, chatId } = await askIn(first, model)
  await first.kill()

  await using second = await startProcess(dir)
  await allow(
    second,
    await vi.waitUntil(async () => {
      const [approval] = (await second.get('/api/state')).approvals
      return approval && { approvalId: approval.id }
    }),
  )
  await vi.waitUntil(
    async () => (await allAgents(second)).filter(({ status }) => status === 'done').length === 3,
  )
  await second.kill()

  const written = Promise.withResolvers<string>()
  play({ writer: () => written.promise })
  await using third = await startProcess(dir)
  await vi.waitUntil(() => asked('writer').length)
  model.reply({ text: ['Half', never()] })
  await third.post(`/api/chats/${chatId}/send`, { text: 'And meanwhile?' })
  await third.event('msg.part')
  written.resolve(REPORT)
  await ended(third, id)
  expect(await notes(third, chatId)).toEqual([])
  await third.kill()

  await bench.launch()
  await vi.waitUntil(() => !JSON.parse(read(dir, 'deep-research', `${id}.json`)).untold)
  expect(await notes(bench, chatId)).toHaveLength(1)
  expect([asked('planner'), asked('verifier'), asked('writer')].map(({ length }) => length)).toEqual([
    1, 3, 1,
  ])
  expect(asked('researcher').filter(hasResult)).toHaveLength(4)
  expect(readdirSync(downloads)).toHaveLength(1)
})

test('a refresh that a restart cuts in two makes version 2, keeps version 1 and posts nothing', async () => {
  const { bench, site, play, asked } = await researchBench()
  const run = await askIn(bench, bench.model)
  await allow(bench, run)
  const { report, file } = await ended(bench, run.id)
  await noted(bench)
  await bench.post(`/api/research/${run.id}/plan`, { text: 'Old radiators?\nAnd tenants?' })

  play({ writer: never })
  bench.post(`/api/research/${run.id}/refresh`).catch(() => {})
  await vi.waitUntil(() => asked('writer').length === 2)
  await expect(bench.post(`/api/research/${run.id}/refresh`)).rejects.toThrow('That report is still running.')
  expect((await bench.get(`/api/research/${run.id}`)).report).toBe(report)
  play()
  await bench.restart()

  await vi.waitUntil(async () => (await bench.get(`/api/research/${run.id}`)).status === 'done')
  const fresh = await bench.get(`/api/research/${run.id}`)
  const urls = (...pages: string[]) => pages.map((page) => `${site.origin}/${page}`)
  expect(fresh).toMatchObject({
    version: 2,
    file,
    diff: { added: urls('tenants'), removed: urls('cost', 'noise') },
  })
  const texts = ['versions/v1', 'versions/v2', '.'].map((folder) => read(file!, folder, 'report.md'))
  expect(texts).toEqual([report, fresh.report, fresh.report])
  expect(await notes(bench, run.chatId)).toHaveLength(1)
})

test('a refresh that fails or is stopped, and a section that nobody writes, leave the report as it was', async () => {
  const { bench, play, asked } = await researchBench()
  const { id, report, dossier, file } = await finished(bench)
  const refresh = () => use(bench, 'deep_research_refresh', { id })
  const expand = (section: string) => use(bench, 'deep_research_expand', { id, section })

  play({ researcher: refuse })
  await expect(refresh()).rejects.toThrow(
    /^No sources were found this time: .*No. The report is as it was\.$/,
  )
  play({ writer: refuse, expander: refuse })
  await expect(refresh()).rejects.toThrow('No model could write the report')
  await expect(expand('Findings')).rejects.toThrow('No model could write the section "Findings"')
  play({ writer: never })
  const writers = asked('writer').length
  const stopped = expect(refresh()).rejects.toThrow('The refresh was stopped.')
  await vi.waitUntil(() => asked('writer').length > writers)
  await use(bench, 'deep_research_stop', { id })
  await stopped
  expect(await bench.get(`/api/research/${id}`)).toMatchObject({ version: 1, report, dossier })
  expect([read(file!, 'report.md'), readdirSync(join(file!, 'versions'))]).toEqual([report, ['v1']])

  await expand('findings')
  const expanded = report.replace(
    /(## Findings\n)[^#]*/,
    '$1\nThe old radiators are large, so mild water is enough for them [1].\n\n',
  )
  expect(read(file!, 'report.md')).toBe(expanded)
})

test('of sections that are expanded at once, the file holds all', async () => {
  const { bench, play } = await researchBench()
  const { id, file } = await finished(bench)
  for (let round = 0; round < 5; round++) {
    let count = 0
    play({
      expander: () =>
        `Written anew in round ${round}, as number ${count++}. ${'It stands firm. '.repeat(9)}[1]`,
    })
    const expand = (section: string) => bench.post(`/api/research/${id}/expand`, { section })
    await Promise.all(['Findings', 'Conflicts', 'Methodology', 'Limitations'].map(expand))
    expect(read(file!, 'report.md')).toBe((await bench.get(`/api/research/${id}`)).report)
  }
})

test("a private chat's run leaves no file but the report, and is forgotten with the chat", async () => {
  const { bench, downloads } = await researchBench()
  const run = await askIn(bench, bench.model, { private: true })
  await allow(bench, run)
  await noted(bench)
  expect(readdirSync(downloads)).toHaveLength(1)
  expect(readdirSync(bench.dir)).not.toContain('deep-research')
  await bench.delete(`/api/chats/${run.chatId}`)
  await expect.poll(() => bench.get('/api/research')).toEqual({ reports: [] })
})

test("a member's run is theirs alone, its plan allows nothing else, and their organisation picks it up", async () => {
  const { bench, play } = await researchBench()
  await using people = await members(bench)
  const { acme, ann, bob } = people
  await expect(use(ann, 'deep_research', { question: 'G' })).rejects.toThrow('Its place is "goal".')
  await expect(use(ann, 'deep_research', { goal: 'G', context_paths: ['/etc'] })).rejects.toThrow(
    'not available here',
  )
  const [run, other] = [await planned(ann, 'One'), await planned(ann, 'Two')]
  const path = `/api/research/${run.id}`
  for (const request of [
    () => bob.get(path),
    () => bob.get(`${path}/export`),
    () => bob.post(`${path}/stop`),
  ])
    await expect(request()).rejects.toMatchObject(NOT_FOUND)
  for (const action of ['refresh', 'expand', 'plan'])
    await expect(bob.post(`${path}/${action}`, { text: 'Mine?' })).rejects.toThrow(
      'No such deep research report.',
    )
  expect([await bob.delete(path), await bob.get('/api/research')]).toEqual([{ ok: false }, { reports: [] }])
  expect(await use(bob, 'deep_research_stop', { id: run.id })).toBe(`No deep research ${run.id}.`)
  expect(bob.events.filter(({ type }) => type === 'research')).toEqual([])

  play({ researcher: never })
  await allow(ann, run)
  expect([acme.approvals.grants(), acme.approvals.list().map(({ id }) => id)]).toEqual([
    {},
    [other.approvalId],
  ])

  await acme.shutdown()
  const again = createTenantApp(bench.app, { id: 'acme' })
  await using door = await openWebDoor(again, webUser('ann@acme.example'))
  await expect.poll(() => again.approvals.list()).toMatchObject([{ args: { researchId: other.id } }])
  expect((await door.get('/api/research')).reports).toHaveLength(2)
  await again.shutdown()
})
