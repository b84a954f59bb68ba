import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { PrReview } from '../../../common/code-host.ts'
import { createTenantApp } from '../../../core/organisation.ts'
import type { Client } from '../../client.ts'
import { addedFile, type FakeFile, REPO, smallFiles, TOKEN, withCodeHost } from '../../fakes/code-host.ts'
import { openWebDoor, webUser } from '../../fakes/web-door.ts'
import { type Bench, start } from '../../start.ts'
import { callTool } from '../memory/asking.ts'
import { lensesFind, promptOf } from './lenses.ts'

const PR = `/api/github/prs/${REPO}`
const SEVEN = { owner: 'octo', repo: 'shop.js', number: 7 }

/** Renamed and changed: the TODO stands on line 21, behind a removed line that looks like a file header. */
const SCHEMA: FakeFile = {
  filename: 'db/orders.sql',
  previous_filename: 'db/old.sql',
  status: 'renamed',
  changes: 2,
  patch: '@@ -20,3 +20,3 @@\n CREATE TABLE orders (\n--- old\n+  total FLOAT -- TODO\n );',
  commentable: [20, 21, 22],
}
const ROUNDING = {
  file: 'db/orders.sql',
  line: 21,
  severity: 'major',
  title: 'Money as float',
  message: 'It rounds.',
  suggestion: '  total NUMERIC',
}

const reviewsFile = ({ dir }: Bench) => join(dir, 'github-reviews.json')
const saved = (bench: Bench): PrReview[] =>
  existsSync(reviewsFile(bench)) ? JSON.parse(readFileSync(reviewsFile(bench), 'utf8')) : []

/** Answers the card that the work raises, and gives its text. */
async function answerCard(client: Client, decision: string): Promise<string> {
  const seen = new Set(client.events.map(({ data }) => data))
  const { id, summary } = await client.event('approval.request', (request) => !seen.has(request))
  await client.post(`/api/approvals/${id}`, { decision })
  return summary
}

test('45 files are reviewed on their true lines, and posted only after Allow', async () => {
  await using bench = await start()
  await using host = await withCodeHost(bench)
  host.addPullRequest(7, [SCHEMA, ...smallFiles(44)])
  const beside = [23, 0].map((line) => ({ ...ROUNDING, line }))
  lensesFind(bench.model, [...beside, { ...ROUNDING, file: 'src/part-44.ts', line: 1 }, ROUNDING])

  const { review } = await bench.post(`${PR}/7/review`)
  const skipped = [40, 41, 42, 43, 44].map((n) => `src/part-${n}.ts (exceeded 40-file cap)`).join('; ')
  expect(review.summary).toBe(
    `Reviewed PR #7 (40 files, 5 skipped): 2 finding(s) 1 high 1 low. Skipped: ${skipped}.`,
  )
  expect(saved(bench)).toEqual([review])
  expect(review).toMatchObject({
    id: expect.stringMatching(/^ghr_\d+_[a-z0-9]{6}$/),
    checks: { status: 'success' },
  })
  expect(bench.model.calls).toHaveLength(4)
  expect(promptOf(bench.model.calls[0])).not.toContain('part-40')
  await bench.event('github.review.done')
  expect(bench.events.filter(({ type }) => type.startsWith('github.')).map(({ data }) => data)).toEqual([
    SEVEN,
    ...review.findings.map((finding: object) => ({ ...SEVEN, finding })),
    { ...SEVEN, reviewId: review.id, findings: 2 },
  ])

  await bench.restart()
  const post = () => bench.post(`${PR}/7/post-review`, { reviewId: review.id })
  const [card, refusal] = await Promise.all([answerCard(bench, 'deny'), post().catch((error) => error)])
  expect(card).toContain(
    `Post a review on ${REPO} PR #7\n\nComment, with 2 inline comment(s):\n${review.summary}`,
  )
  expect(card).toContain('db/orders.sql:21\n**Money as float** (high)\nIt rounds.')
  expect(refusal).toMatchObject({ status: 403, message: 'Denied by the user' })
  expect(host.writes).toEqual([])

  const [, reply] = await Promise.all([answerCard(bench, 'allow'), post()])
  expect(reply).toEqual({ posted: true, id: 80, url: expect.stringContaining('pullrequestreview-80') })
  expect(await bench.event('github.review.posted')).toEqual({ ...SEVEN, id: 80, url: reply.url })
  const place = { path: 'db/orders.sql', line: 21, side: 'RIGHT' }
  expect(host.writes.map(({ body }) => body)).toEqual([
    {
      body: review.summary,
      event: 'COMMENT',
      commit_id: 'c0ffee7',
      comments: [
        {
          ...place,
          body: '**Money as float** (high)\n\nIt rounds.\n\n\n\n```suggestion\n  total NUMERIC\n```',
        },
        { ...place, body: expect.stringContaining('**Unfinished marker** (low)') },
      ],
    },
  ])
})

test('a review goes to its own pull request or nowhere', async () => {
  await using bench = await start({ settings: { alwaysAllow: ['post_pr_review'] } })
  await using host = await withCodeHost(bench)
  for (const number of [7, 8]) host.addPullRequest(number, [SCHEMA])
  lensesFind(bench.model)
  const reviewId = (await bench.post(`${PR}/7/review`)).review.id

  for (const [path, body, status] of [
    [`${PR}/8`, { reviewId }, 409],
    [`${PR}/8`, { reviewId, findings: [ROUNDING] }, 409],
    ['/api/github/prs/octo/notes/7', { reviewId }, 409],
    [`${PR}/7`, { reviewId: 'ghr_403_gone00' }, 404],
    [`${PR}/7`, { reviewId, event: 'MERGE' }, 400],
    [`${PR}/seven`, {}, 400],
  ] as const) {
    const refusal = { status, message: expect.not.stringMatching(/denied|403/i) }
    await expect(bench.post(`${path}/post-review`, body)).rejects.toMatchObject(refusal)
  }
  expect(host.writes).toEqual([])

  const own = (line: number) => ({ reviewId: 'gone', findings: [{ ...ROUNDING, line }] })
  await bench.post(`${PR}/8/post-review`, own(20))
  expect(host.writes[0].body).toMatchObject({ body: 'Reviewed by Brennic AI.', comments: [{ line: 20 }] })
  await expect(bench.post(`${PR}/8/post-review`, own(99))).rejects.toMatchObject({
    status: 422,
    message: 'Unprocessable Entity: Line could not be resolved',
  })
})

test('what the code host does not give is said, and a review of nothing fails', async () => {
  await using bench = await start()
  await using host = await withCodeHost(bench)
  const moved = { filename: 'new.ts', previous_filename: 'old.ts', status: 'renamed', changes: 0 }
  const tooLarge = { filename: 'data.csv', status: 'modified', changes: 90_000 }
  host.addPullRequest(7, [moved, tooLarge, { filename: 'yarn.lock' }, ...smallFiles(120)])
  lensesFind(bench.model)
  expect((await bench.post(`${PR}/7/review`)).review.summary).toMatch(
    / Not read, since GitHub gives no diff for them: data.csv. Not read: 23 more file\(s\) beyond the first 100.$/,
  )

  bench.model.answer = { status: 400, message: 'No such model' }
  await expect(bench.post(`${PR}/7/review`)).rejects.toThrow(/every lens failed: .*No such model/)
  host.refuse(`GET /repos/${REPO}/pulls/7/files`, 403, 'API rate limit exceeded')
  host.refuse('GET /check-runs', 404, 'Not Found')
  await expect(bench.post(`${PR}/7/review`)).rejects.toMatchObject({
    status: 403,
    message: 'API rate limit exceeded',
  })
  expect(saved(bench)).toHaveLength(1)
  expect(await bench.get(`${PR}/7`)).toMatchObject({
    files: [],
    gaps: ['The changed files could not be read: API rate limit exceeded'],
    checks: { status: 'unknown', conclusion: null },
  })
})

test('the checks of a commit come to one word', async () => {
  await using bench = await start()
  await using host = await withCodeHost(bench)
  host.addPullRequest(7, [])
  for (const [word, checks] of [
    ['pending', []],
    ['pending', ['success', null]],
    ['cancelled', ['cancelled', null]],
    ['failure', ['cancelled', 'failure', 'success']],
    ['failure', ['timed_out', null]],
    ['success', ['success', 'neutral']],
  ] as const) {
    host.checks = [...checks]
    expect((await bench.get(`${PR}/7`)).checks.conclusion).toBe(word)
  }
})

test('a model lists, reviews and posts; the card says that it would approve', async () => {
  await using bench = await start()
  await using host = await withCodeHost(bench)
  host.repos = Array.from({ length: 101 }, (_, at) => `octo/r${at + 1}`)
  host.addPullRequest(7, [SCHEMA, addedFile('dist/a.js', 'eval(x)')], { draft: true })
  const result = async (name: string, args: object) => (await callTool(bench, name, args)).result
  expect(await result('github_repos', { page: '2' })).toBe(
    '- octo/r101 (private) — https://github.com/octo/r101',
  )
  expect(await result('github_pull_requests', SEVEN)).toBe('- #7 Change 7 (draft) (change-7 -> main)')
  expect(await result('github_pull_requests', { owner: '..', repo: 'user' })).toContain('Give owner and repo')
  // Nobody is asked about "PR #0".
  expect(await result('post_pr_review', { ...SEVEN, number: undefined })).toContain('a whole number from 1')

  lensesFind(bench.model)
  const { text } = await bench.post('/api/tools/run', { name: 'review_pull_request', args: SEVEN })
  expect(text).toMatch(/\n- \[low\] db\/orders.sql:21 Unfinished marker: .*\n.*\nSkipped: dist\/a.js$/)
  const args = { ...SEVEN, review_id: /ghr_\w+/.exec(text)![0], event: 'APPROVE', summary: 'Ship it.' }
  const [card, posted] = await Promise.all([answerCard(bench, 'allow'), result('post_pr_review', args)])
  expect(card).toContain('Nothing is posted until you Allow.\n\nApprove, with 1 inline comment(s):\nShip it.')
  expect(posted).toBe(`Posted review 80 — https://github.com/${REPO}/pull/7#pullrequestreview-80.`)
  expect(host.writes).toMatchObject([{ body: { event: 'APPROVE', body: 'Ship it.' } }])
})

test("the 200 newest are kept, and a private chat's only once the chat is", async () => {
  await using bench = await start()
  await using host = await withCodeHost(bench)
  host.addPullRequest(7, [addedFile('a.ts', 'fine')])
  const old = Array.from({ length: 200 }, (_, at) => ({ id: `old${at}`, repo: REPO, findings: [] }))
  writeFileSync(reviewsFile(bench), JSON.stringify(old))

  async function reviewInPrivate() {
    const chatId = (await bench.post('/api/chats', { private: true })).id
    bench.model.reply({ tools: [{ name: 'review_pull_request', args: SEVEN }] }, '[]', '[]', '[]', 'Done.')
    const id = /ghr_\w+/.exec(JSON.stringify(await bench.ask(chatId, 'Review it')))![0]
    expect(bench.app.reviews.get(id, null)).toBeDefined()
    return { chatId, id }
  }
  const [ended, kept] = [await reviewInPrivate(), await reviewInPrivate()]
  expect(saved(bench)).toEqual(old)
  await bench.delete(`/api/chats/${ended.chatId}`)
  await bench.app.store.persistPrivateChat(kept.chatId)
  expect(bench.app.reviews.get(ended.id, null)).toBeUndefined()
  expect(saved(bench)).toMatchObject([{ id: kept.id }, ...old.slice(0, -1)])
})

test("a member has the organisation's token, their own reviews and no folder of this PC", async () => {
  await using bench = await start()
  await using host = await withCodeHost(bench)
  host.addPullRequest(7, [SCHEMA])
  lensesFind(bench.model)
  const acme = createTenantApp(bench.app, { id: 'acme' })
  await using ann = await openWebDoor(acme, webUser('ann@acme.example'))
  await using bob = await openWebDoor(acme, webUser('bob@acme.example'))
  await expect(ann.get('/api/github/repos')).rejects.toThrow('Save a personal access token')
  await expect(ann.post('/api/github/local-review', { folder: '.' })).rejects.toMatchObject({ status: 403 })

  acme.store.setSecret('githubToken', TOKEN)
  const reviewId = (await ann.post(`${PR}/7/review`)).review.id
  await expect(bob.post(`${PR}/7/post-review`, { reviewId })).rejects.toMatchObject({ status: 404 })
  const call = { name: 'post_pr_review', args: { ...SEVEN, review_id: reviewId } }
  const [card, refusal] = await Promise.all([
    answerCard(bob, 'allow'),
    bob.post('/api/tools/run', call).catch(String),
  ])
  for (const text of [card, refusal]) expect(text).toContain('There is no such review')
  expect(host.writes).toEqual([])

  await Promise.all([answerCard(ann, 'allow'), ann.post(`${PR}/7/post-review`, { reviewId })])
  expect(host.writes).toHaveLength(1)
  expect(saved(bench)).toEqual([])
  await acme.shutdown()
})
