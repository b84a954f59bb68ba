import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { summaryText } from '../../../common/verification.ts'
import { config } from '../../../core/config.ts'
import { configure } from '../../config.ts'
import { members, NOT_FOUND } from '../playbooks/members.ts'
import { never } from '../research/script.ts'
import { askingBack, type Play } from '../studies/cast.ts'
import { answered, claimOf, DEADLINE, ended, SENTENCES, verifyBench } from './script.ts'

const SUMMARY = '4 checked: 1 verified, 1 contradicted, 2 unconfirmed, 1 not-checkable'
const ONLY_LOCAL = {
  signedIn: false,
  settings: { chatModel: { provider: 'local' as const, id: 'fake/small-free', server: 'fake' } },
}

test.each([
  ['the router', {}],
  ['only a local model', ONLY_LOCAL],
])('a verdict needs the own words of a fetched page, with %s', async (_, options) => {
  const { bench, url, asked } = await verifyBench(options)
  const { chatId, check } = await answered(bench)
  const started = await check()
  expect(started).toMatchObject({ status: 'queued', claims: null, sentences: SENTENCES })

  const run = await ended(bench, started)
  expect(summaryText(run.summary)).toBe(SUMMARY)
  expect(run).toMatchObject({ status: 'done', current: null, error: null })
  expect(run.claims).toMatchObject([
    { verdict: 'verified', url, sourceDate: '2026-09-14' },
    { verdict: 'contradicted', url, quote: DEADLINE, sentence: SENTENCES[1] },
    { verdict: 'unconfirmed', url: '', quote: '', why: expect.stringContaining('not a substring') },
    {
      verdict: 'unconfirmed',
      why: 'No usable source could be fetched for this claim, so it is unconfirmed.',
    },
    { verdict: 'not-checkable', why: 'opinion claims are not checked against the web.' },
  ])
  expect(asked('judge')).toHaveLength(3)
  expect(JSON.stringify(asked('judge')[1].body)).not.toContain(DEADLINE)
  expect(asked('judge')[0].body).toMatchObject({ temperature: 0.2, response_format: { type: 'json_object' } })

  await bench.restart()
  expect((await bench.get(`/api/chats/${chatId}`)).messages[1].verificationId).toBe(run.id)
  expect(await bench.get(`/api/verifications/${run.id}`)).toEqual(run)
})

test('a question back is no verdict, and a server that refuses the JSON mode is asked without it', async () => {
  const { bench, play, well } = await verifyBench(ONLY_LOCAL)
  const { check } = await answered(bench)
  const refusal = { status: 400, message: "'response_format.type' must be 'json_schema' or 'text'" }
  const extractor: Play = (call) => (call.body.response_format ? refusal : well.extractor(call))
  play({ ...askingBack(well), extractor })
  expect(summaryText((await ended(bench, await check())).summary)).toBe(SUMMARY)
  expect(bench.model.calls.filter(({ body }) => body.response_format)).toHaveLength(1)
})

test('a send can ask for the check, and so can the mode and the setting', async () => {
  const { bench } = await verifyBench()
  const { id } = await bench.post('/api/chats')
  const byMode = await bench.ask(id, 'Verify: zero')
  const unchecked = await bench.ask(id, 'One')
  const asked = await bench.ask(id, 'Two', { verify: true })
  await bench.put('/api/settings', { verifyDefault: true })
  const byDefault = await bench.ask(id, 'Three')
  expect(unchecked.verificationId).toBeUndefined()
  for (const answer of [byMode, asked, byDefault])
    expect(await ended(bench, { id: answer.verificationId! })).toMatchObject({
      msgId: answer.id,
      status: 'done',
    })
})

test('an answer has one check at a time, which a stop ends for good', async () => {
  const { bench, play, asked } = await verifyBench()
  const { chatId, check } = await answered(bench)
  play({ judge: never })
  const { id } = await check()
  await expect.poll(() => asked('judge')).toHaveLength(1)
  expect(await check()).toMatchObject({ id, status: 'checking', current: 0 })

  expect(await bench.post(`/api/verifications/${id}/stop`)).toMatchObject({
    status: 'stopped',
    current: null,
  })
  await bench.app.verifications.get(id)!.work
  expect(await bench.get(`/api/verifications/${id}`)).toMatchObject({
    status: 'stopped',
    summary: { checked: 0 },
  })

  play()
  const again = await ended(bench, await check())
  expect(again.id).not.toBe(id)
  expect(await bench.post(`/api/verifications/${again.id}/stop`)).toEqual(again)
  await expect(bench.post(`/api/chats/${chatId}/messages/m_none/verify`)).rejects.toThrow(
    'That answer was not found.',
  )
  await expect(bench.post('/api/verifications/..%2Fsettings/stop')).rejects.toMatchObject(NOT_FOUND)
})

test('after a restart it goes on with the first claim that has no verdict', async () => {
  const { bench, play, well, asked } = await verifyBench()
  const { check } = await answered(bench)
  play({ judge: (call) => (claimOf(call).includes('signs') ? never() : well.judge(call)) })
  const started = await check()
  await expect.poll(() => asked('judge')).toHaveLength(3)
  await bench.quit()
  play()
  await bench.launch()

  await expect.poll(async () => (await bench.get(`/api/verifications/${started.id}`)).status).toBe('done')
  expect(asked('extractor')).toHaveLength(1)
  expect(asked('judge').map(claimOf).slice(2)).toEqual(Array(2).fill(expect.stringContaining('signs')))
})

test('an extraction that nobody can give is a failure; a judge that nobody plays is not', async () => {
  const { bench, play, asked } = await verifyBench()
  const { chatId, check } = await answered(bench)
  play({ extractor: () => 'I would rather not.' })
  expect(await ended(bench, await check())).toMatchObject({
    status: 'failed',
    error: 'Claim extraction failed: no model gave a usable reply',
  })
  expect(asked('extractor').length).toBeGreaterThan(1)
  await expect(
    bench.post('/api/tools/run', { name: 'verify_answer', args: { chat_id: chatId } }),
  ).rejects.toThrow('Claim extraction failed')

  play({ extractor: () => '{"claims": []}' })
  expect(await ended(bench, await check())).toMatchObject({ status: 'done', claims: [] })

  play({ judge: () => ({ status: 400, message: 'No.' }) })
  const { status, claims } = await ended(bench, await check())
  expect([status, claims![0].why]).toEqual([
    'done',
    'The checking model did not answer, so the claim is unconfirmed.',
  ])
})

test('a check that cannot search the web says so, and another may follow', async () => {
  const { bench } = await verifyBench()
  const { check } = await answered(bench)
  const { braveSearch } = config
  const nowhere = 'http://127.0.0.1:1'
  configure({ braveSearch: nowhere, duckDuckGo: nowhere, bing: nowhere })
  const failed = await ended(bench, await check())
  expect(failed).toMatchObject({
    status: 'failed',
    error: expect.stringMatching(/^The web could not be searched: no search engine could be asked/),
  })
  configure({ braveSearch })
  expect(summaryText((await ended(bench, await check())).summary)).toBe(SUMMARY)
})

test('a model has its last answer checked without knowing an id', async () => {
  const { bench, url } = await verifyBench()
  const { chatId } = await answered(bench)
  bench.model.reply({ text: 'I will check.', tools: [{ name: 'verify_answer', args: {} }] })
  const { parts } = await bench.ask(chatId, 'Is that true?')
  const lines = parts.find((part) => part.type === 'tool')!.result!.split('\n')
  expect(lines[0]).toBe(SUMMARY)
  expect(lines[2]).toMatch(/^- \[contradicted\] /)
  expect(lines[2]).toContain(`${SENTENCES[1]} (${url})`)
})

test('the check of a private answer has no file', async () => {
  const { bench } = await verifyBench()
  const { check } = await answered(bench, { private: true })
  expect((await ended(bench, await check())).status).toBe('done')
  expect(existsSync(join(bench.dir, 'verifications'))).toBe(false)
})

test("a member's check reaches no private address, and no other member", async () => {
  const { bench } = await verifyBench()
  await using organisation = await members(bench)
  const { acme, ann, bob, eve } = organisation
  acme.store.setSecret('braveKey', 'search-key')
  const { chatId, msgId, check } = await answered(ann)
  const { id, owner, claims } = await ended(ann, await check())
  expect(owner).toBe('ann@acme.example')
  expect(claims![0].why).toBe(
    'The source is private or local and was not fetched, so the claim is unconfirmed.',
  )

  for (const other of [bob, eve]) {
    await expect(other.get(`/api/verifications/${id}`)).rejects.toMatchObject(NOT_FOUND)
    await expect(other.post(`/api/verifications/${id}/stop`)).rejects.toMatchObject(NOT_FOUND)
    await expect(other.post(`/api/chats/${chatId}/messages/${msgId}/verify`)).rejects.toMatchObject(NOT_FOUND)
    await expect(
      other.post('/api/tools/run', { name: 'verify_answer', args: { chat_id: chatId } }),
    ).rejects.toThrow('Not found')
    expect(JSON.stringify(other.events)).not.toContain(id)
  }
})
