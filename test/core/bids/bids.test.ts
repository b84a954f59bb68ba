import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { Chat } from '../../../common/chats/chats.ts'
import { messageText } from '../../../common/chats/message-text.ts'
import type { BidRun } from '../../../core/bids/run.ts'
import type { Client } from '../../client.ts'
import { startProcess } from '../../core-process.ts'
import type { ReceivedRequest } from '../../fakes/http-server.ts'
import type { ModelServer } from '../../fakes/model-server.ts'
import { wordFile } from '../../fakes/office-files.ts'
import { freshFolder } from '../../start.ts'
import { taskOf } from '../agents/crew.ts'

import { members, NOT_FOUND } from '../playbooks/members.ts'
import { never, refuse, use } from '../research/script.ts'
import { askingBack } from '../studies/cast.ts'
import { begin, bidArguments, bidBench, ended, sectionOf, TENDER, upload, well } from './script.ts'

const LOCAL = { provider: 'local', id: 'fake/small-free', server: 'fake' } as const

const saved = (dir: string, id: string): BidRun =>
  JSON.parse(readFileSync(join(dir, 'bids', `${id}.json`), 'utf8'))

/** The model of a chat calls the tool. */
async function askIn(client: Client, model: ModelServer, args = {}, chat = {}) {
  const { id: chatId } = await client.post('/api/chats', chat)
  const all = { ...(await bidArguments(client)), ...args }
  model.reply({ tools: [{ name: 'bid_pack', args: all }] })
  await client.ask(chatId, 'Bid pack: the footbridge', { attachmentIds: all.attachment_ids })
  return { id: (await client.event('bid')).id, chatId, fileId: all.attachment_ids[0] }
}

async function notes(client: Client, chatId: string): Promise<string[]> {
  const { messages }: Chat = await client.get(`/api/chats/${chatId}`)
  return messages.filter((note) => note.role === 'assistant' && note.source === 'bid-pack').map(messageText)
}

test.for([
  ['the router', {}, 'json_schema'],
  [
    'only a local model',
    { signedIn: false, localWindow: 256_000, settings: { chatModel: LOCAL } },
    undefined,
  ],
] as const)('a tender becomes four files and one note, with %s', async ([, options, format]) => {
  const { bench, asked } = await bidBench(options)
  const attachment_ids = [await upload(bench, 'tender.docx', wordFile(['Tender', TENDER]))]
  const { id, chatId, fileId } = await askIn(bench, bench.model, { attachment_ids })
  expect(JSON.stringify(bench.model.calls[0].body.messages)).toContain(fileId)
  expect(await ended(bench, id)).toMatchObject({ status: 'done', requirements: 5, coverage: 75 })
  await bench.event(
    'bid',
    ({ line }) => line === 'building pricing table: 5 requirements extracted, 0% must-have coverage',
  )
  expect(taskOf(asked('extractor')[0])).toContain(TENDER)
  expect(bench.model.calls.flatMap(({ body }) => body.response_format?.type ?? [])).toEqual(
    format ? [format] : [],
  )
  expect(taskOf(asked('drafter')[0])).toContain('R3 [3, deadline 2031-05-31, MUST HAVE] Finish by')

  const { files, file } = await bench.get(`/api/bids/${id}`)
  expect(basename(file)).toMatch(/^Riverside bid pack \(\d{4}-\d\d-\d\d\)$/)
  expect(files['proposal.md']).toMatch(
    /\| \$1,200\.00 \|.*\| \$950 \[CONFIRM] \|.*## Missing or assumed\n- R4 MISSING: Hold.*\n- R5 ASSUMED: A site/s,
  )
  expect(files['compliance-matrix.csv'].split('\n')).toEqual([
    'id,section,text,type,deadline,must_have,status,proposal_section',
    'R1,2.1,Survey the bridge,must_have,,true,covered,Approach and methodology',
    'R2,2.2,"Replace the deck with ""class A"" oak, oiled",Must have,,true,covered,Approach and methodology',
    'R3,3,Finish by the end of May,must_have,2031-05-31,true,covered,Schedule and delivery',
    'R4,4,Hold public liability insurance,must_have,,true,missing,',
    'R5,RFP,A site visit is offered,info,,false,assumed,',
    '',
  ])
  expect(files['pricing.csv']).toBe(
    'item,amount,notes\nSurvey,"$1,200.00",R1\nDeck,"$48,000",R2\nScaffolding,$950 [CONFIRM],estimate\nInsurance,[CONFIRM],R4\n',
  )
  expect(JSON.parse(files['source-map.json']).compliance[3]).toEqual({
    id: 'R4',
    status: 'missing',
    proposal_section: '',
  })
  const [note, ...others] = await notes(bench, chatId)
  expect(others).toEqual([])
  expect(note).toContain('75% of must-have requirements covered (1 missing, 1 assumed)')
  expect(note).toContain(`is marked [CONFIRM].\n\n${files['proposal.md']}`)

  const second = await ended(bench, await begin(bench))
  expect(second.file).toBe(`${file} (2)`)
  await bench.event('toast', ({ text }) => text === `Bid pack "Riverside" finished; saved to ${second.file}`)
})

test('a long tender is read in parts, without a refused format, and the note names what was not read', async () => {
  const { bench, play, asked } = await bidBench()
  const folder = await freshFolder()
  writeFileSync(join(folder, 'plan.md'), 'The old plan')
  play({
    extractor(call) {
      if (call.body.response_format) return { status: 400, message: 'response_format is not supported' }
      return taskOf(call).endsWith('\nEnd') ? 'Sorry.' : well.extractor(call)
    },
  })
  const long = await upload(bench, 'long.txt', `${'x'.repeat(80_000)}End`)
  const attachment_ids = [long, await upload(bench, 'plan.dwg', new Uint8Array(20)), 'f_unknown']
  const { id, chatId } = await askIn(bench, bench.model, { attachment_ids, context_paths: [folder] })
  expect(await ended(bench, id)).toMatchObject({ status: 'done', requirements: 5 })
  const sources = asked('extractor').map((call) => taskOf(call).match(/^Source: (.*)/m)![1])
  expect([...new Set(sources)]).toEqual(['Riverside context.txt', 'long.txt', 'plan.dwg'])
  expect((await notes(bench, chatId))[0]).toContain(
    '**Could not be read:** plan.dwg; long.txt (part 2 of 2).',
  )
})

test('where no reply has room for the whole list, it is asked for in halves, and no clause is cut in two', async () => {
  const { bench, play, asked } = await bidBench()
  const clauses = Array.from({ length: 60 }, (_, n) => `${n}. The contractor shall replace the plank ${n}.`)
  const room = 35
  play({
    extractor(call) {
      const found = taskOf(call).match(/^\d+\. The .*\.$/gm) ?? []
      const reply = JSON.stringify({ requirements: found.map((text) => ({ text })) })
      return found.length > room ? { text: reply.slice(0, -40), finish: 'length' } : reply
    },
  })
  const id = await begin(bench, { attachment_ids: [await upload(bench, 'long.txt', clauses.join('\n'))] })
  expect(await ended(bench, id)).toMatchObject({ status: 'done', requirements: clauses.length })
  expect(asked('extractor')).toHaveLength(3)
})

test.each([8192, 16_384])(
  'of 240 clauses each reaches the proposal with a window of %i',
  async (localWindow) => {
    const local = { signedIn: false, localWindow, settings: { chatModel: LOCAL } }
    const { bench, play, asked } = await bidBench(local)
    const clauses = Array.from(
      { length: 240 },
      (_, n) =>
        `${n + 1}. The contractor shall replace plank ${n + 1}${' with oak of the class that the drawings name'.repeat(localWindow / 4096)}.`,
    )
    play({
      extractor(call) {
        const found = taskOf(call).match(/^\d+\. The .*\.$/gm) ?? []
        return JSON.stringify({ requirements: found.map((text) => ({ text, must_have: true })) })
      },
      drafter: (call) =>
        `${sectionOf(call)}: ${taskOf(call)
          .match(/^R\d+(?= )/gm)!
          .join(', ')}.`,
    })
    const id = await begin(bench, { attachment_ids: [await upload(bench, 'long.txt', clauses.join('\n'))] })
    expect(await ended(bench, id)).toMatchObject({ status: 'done', requirements: 240, coverage: 100 })
    const { 'proposal.md': proposal } = (await bench.get(`/api/bids/${id}`)).files
    expect(new Set(proposal.match(/\bR\d+\b/g))).toHaveLength(240)
    expect(proposal).toMatch(/^# Riverside.*\n\n## Cover letter.*## Pricing\n\n\| Item/s)
    expect(taskOf(asked('pricer')[0])).toMatch(/^R1 .*^R240 /ms)
  },
)

test('a question back or a cut list is no part of an offer', async () => {
  const { bench, play, asked } = await bidBench()
  const { extractor, ...others } = well
  const list = extractor({} as ReceivedRequest) as string
  const cutOnce = () =>
    asked('extractor').length === 1 ? { text: list.slice(0, 200), finish: 'length' } : list
  play({ ...askingBack(others), extractor: cutOnce })
  const id = await begin(bench)
  expect(await ended(bench, id)).toMatchObject({ status: 'done', requirements: 5 })
  const { 'proposal.md': proposal } = (await bench.get(`/api/bids/${id}`)).files
  expect(proposal).toMatch(/^# Riverside.*We are glad to offer.*\| Insurance/s)
  expect(proposal).not.toContain('Before I begin')
})

test.for([
  ['every model refuses', { pricer: refuse }, {}, 'No.'],
  ['every model says nothing', { merger: (): string => ' ' }, {}, 'The model sent no text.'],
  [
    'every model refuses in words',
    { merger: (): string => "I'm sorry, but I can't help with writing bids for real tenders." },
    {},
    `The model brought no result: "I'm sorry`,
  ],
  ['nothing is found', { extractor: (): string => '[]' }, {}, 'No requirements could be extracted'],
  [
    'no model writes a list',
    { extractor: (): string => 'Good afternoon!' },
    {},
    'No model could list the requirements',
  ],
  ['the upload is gone', {}, { attachment_ids: ['f_gone'] }, 'No readable RFP/spec text was attached.'],
] as const)('it fails with one note and no files when %s', async ([, roles, args, reason]) => {
  const { bench, play, downloads } = await bidBench()
  play(roles)
  const { id, chatId } = await askIn(bench, bench.model, args)
  expect(await ended(bench, id)).toMatchObject({ status: 'failed', line: expect.stringContaining(reason) })
  await bench.app.bids.get(id)!.work
  expect(await notes(bench, chatId)).toEqual([
    expect.stringMatching(/^Bid pack "Riverside" stopped with an error: /),
  ])
  expect(existsSync(downloads)).toBe(false)
})

test('killed after two sections and while its note waits, it repeats no saved call and posts once', async () => {
  const dir = await freshFolder()
  const { bench, play, asked, downloads } = await bidBench({ dir })
  const { model } = bench
  await bench.quit()
  play({ drafter: (call) => (sectionOf(call) === 'qualifications' ? never() : well.drafter(call)) })
  await using first = await startProcess(dir)
  const { id, chatId } = await askIn(first, model)
  await vi.waitUntil(() => asked('drafter').length === 3)
  await first.kill()

  const merging = Promise.withResolvers<void>()
  play({ merger: (call) => merging.promise.then(() => well.merger(call)) })
  await using second = await startProcess(dir)
  await vi.waitUntil(() => asked('merger').length)
  model.reply({ text: ['Half', never()] })
  await second.post(`/api/chats/${chatId}/send`, { text: 'And meanwhile?' })
  await second.event('msg.part')
  merging.resolve()
  await vi.waitUntil(() => saved(dir, id).cp.exported)
  await second.kill()

  await bench.launch()
  await vi.waitUntil(() => saved(dir, id).status === 'done')
  expect(await notes(bench, chatId)).toHaveLength(1)
  expect(asked('drafter').map(sectionOf).join(' ')).toBe(
    // Whoever left the heading out is asked once more, and means it.
    'cover approach qualifications qualifications schedule schedule',
  )
  expect([asked('extractor'), asked('pricer'), asked('merger')].map(({ length }) => length)).toEqual([
    1, 1, 1,
  ])
  expect(readdirSync(downloads)).toHaveLength(1)
})

test('of a long tender, no part that was read is read again after a restart', async () => {
  const { bench, play, asked } = await bidBench()
  const isLast = (call: ReceivedRequest) => taskOf(call).endsWith('\nEnd')
  play({ extractor: (call) => (isLast(call) ? never() : well.extractor(call)) })
  const id = await begin(bench, {
    attachment_ids: [await upload(bench, 'long.txt', `${'x'.repeat(160_000)}End`)],
  })
  await vi.waitUntil(() => asked('extractor').some(isLast))
  play({ extractor: (call) => (isLast(call) ? '{"requirements": [{"text": "Paint it"}]}' : refuse()) })
  await bench.restart()
  expect(await ended(bench, id)).toMatchObject({ status: 'done', requirements: 6 })
  expect(asked('extractor').map(isLast)).toEqual([false, false, true, true])
})

test('the tools refuse what is no bid, tell how far one is, and stop it; a private one has no file', async () => {
  const { bench, play, downloads } = await bidBench()
  await expect(use(bench, 'bid_pack', { goal: ' ' })).rejects.toThrow('Give a goal for the bid pack.')
  await expect(begin(bench, { attachment_ids: [''] })).rejects.toThrow(
    'Attach the RFP/spec first (attachment_ids).',
  )
  play({ drafter: never })
  const { id, chatId } = await askIn(bench, bench.model, {}, { private: true })
  await bench.event('bid', ({ stage }) => stage === 'drafting proposal sections')
  expect(await use(bench, 'bid_status')).toBe(
    `- ${id} "Riverside": drafting proposal sections: 5 requirements extracted, 0% must-have coverage`,
  )
  expect(await use(bench, 'bid_stop')).toBe('Stopping bid pack "Riverside".')
  await bench.app.bids.get(id)!.work
  expect(await ended(bench, id)).toMatchObject({ status: 'stopped', line: 'stopped' })
  expect(await notes(bench, chatId)).toEqual([])
  expect([existsSync(downloads), existsSync(join(bench.dir, 'bids'))]).toEqual([false, false])
})

test("a member's pack is made of their own uploads, lies with the organisation, and is theirs alone", async () => {
  const { bench, downloads } = await bidBench()
  await using org = await members(bench)
  const { ann, bob, acme } = org
  await expect(begin(ann, { context_paths: ['/etc'] })).rejects.toThrow('not available here')
  const { id, file, line } = await ended(ann, await begin(ann))
  // Nobody but the host opens the folder: the files come from the pack itself, also after a restart.
  expect(line).not.toContain('saved in')
  acme.bids.live.delete(id)
  expect(Object.keys((await ann.get(`/api/bids/${id}`)).files)).toHaveLength(4)
  expect([existsSync(join(acme.downloadsDir!, file!)), existsSync(downloads)]).toEqual([true, false])
  expect(JSON.stringify(ann.events)).not.toContain(bench.dir)
  expect((await ann.get('/api/state')).bids).toMatchObject([{ id }])
  await expect(bob.get(`/api/bids/${id}`)).rejects.toMatchObject(NOT_FOUND)
  expect(await use(bob, 'bid_status')).toBe('No bid packs have run since Brennic AI started.')
  const stolen = await begin(bob, { attachment_ids: [await upload(ann)] })
  expect((await ended(bob, stolen)).line).toContain('No readable')
})
