import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { addressIn, readyLineOf, saysDone } from '../../../core/app-links/posting-agent.ts'
import { config } from '../../../core/config.ts'
import { Site, withBrowser } from '../../fakes/browser.ts'
import { FakeServer } from '../../fakes/http-server.ts'
import { type FakeJob, PHOTO, withLinkedApp } from '../../fakes/linked-app.ts'
import { type Bench, start } from '../../start.ts'
import { tailOf, taskOf, toolsOf } from '../agents/crew.ts'

const READY = 'READY: Caption and photo are in; the button is Share.'
const never = () => new Promise<string>(() => {})

const statusesOf = ({ reports }: FakeJob) => reports.map(({ status }) => status)
const photoOf = ({ dir }: Bench, { id }: FakeJob) => join(dir, 'app-link-media', `job-${id}.jpg`)
const nextCard = ({ app }: Bench) => vi.waitUntil(() => app.approvals.list()[0])
const idle = ({ app }: Bench) => vi.waitUntil(() => !app.appLinks!.running.size)

const answerCard = async (bench: Bench, decision: string) =>
  bench.post(`/api/approvals/${(await nextCard(bench)).id}`, { decision })

/** How often an agent was told to click the last button. */
const ordersToPublish = ({ model }: Bench) =>
  model.calls.filter((call) => tailOf(call).at(-1)?.startsWith('user: Approved by the user')).length

const notesOf = ({ app: { store } }: Bench) =>
  (store.getChat(store.settings.appLinkChatId ?? '')?.messages ?? []).flatMap((message) =>
    message.role === 'assistant' ? message.parts.map((part) => part.type === 'text' && part.text) : [],
  )

test('a post is prepared in the real browser, asks whatever is trusted, and goes out after Allow', async () => {
  await using bench = await start({
    settings: {
      alwaysAllow: ['publish_post'],
      approvalPolicy: { web: 'auto', browser: 'auto', publish: 'auto' },
    },
  })
  await using _browser = withBrowser(bench)
  await using studio = await withLinkedApp(bench)
  const site = await new Site().listen()
  onTestFinished(() => site.close())
  const url = site.page(
    '/new',
    '<form method=post action=/share enctype=multipart/form-data><textarea name=caption aria-label=Caption></textarea><button>Share</button><input type=file name=photo></form>',
  )
  site.on('POST /share', (_, res) => void res.end('Shared'))
  const step = (name: string, args: Record<string, unknown>) => ({
    tools: [{ name: `browser_${name}`, args }],
  })
  bench.model.reply(
    step('open', { url }),
    (call) => step('upload_file', { file_path: /attach: (.+) \(use/.exec(taskOf(call))![1] }),
    step('type', { ref: 1, text: 'It is spring.' }),
    READY,
    step('click', { ref: 2 }),
    'DONE: https://x/y).',
  )
  const caption = `It is spring. ${'Come and see. '.repeat(40)}\nWith my cat.`
  const job = studio.addPost({ mediaUrl: '/media/photo', caption })

  const card = await nextCard(bench)
  expect(card).toMatchObject({
    tool: 'publish_post',
    chatId: bench.app.store.settings.appLinkChatId,
    summary: `Post to Instagram now?\n\n"${caption.replace('\n', '\n  ')}"\n\nWith job-12.jpg.\n${READY.slice(7)}`,
  })
  await studio.polled()
  expect([statusesOf(job), site.visits('/share')]).toEqual([['claimed', 'ready'], []])
  expect((await bench.get('/api/applinks')).preparing).toBe(1)

  await answerCard(bench, 'allow')
  await idle(bench)
  expect(statusesOf(job)).toEqual(['claimed', 'ready', 'posting', 'done'])
  expect(job.reports.at(-1)!.url).toBe('https://x/y')
  expect(site.visits('/share').map(({ body }) => body)).toEqual([
    expect.stringMatching(new RegExp(`It is spring.+job-12.jpg.+${PHOTO}`, 's')),
  ])
  expect(notesOf(bench).at(-1)).toBe(
    'Posted to Instagram: "Spring" https://x/y. Studio now shows it as posted.',
  )
  expect(existsSync(photoOf(bench, job))).toBe(false)
})

test('one that was approved in the app goes out by itself, once, with the logins that may fit', async () => {
  await using bench = await start()
  await using studio = await withLinkedApp(bench)
  await bench.post('/api/logins', { label: 'Acme Instagram', site: 'https://a.example', password: 'wombat' })
  await bench.post('/api/vault', {
    service: 'mail',
    label: 'Mail',
    url: 'https://b.example',
    password: 'other',
  })
  const published = Promise.withResolvers<string>()
  bench.model.reply(READY, () => published.promise)
  const job = studio.addPost({
    platform: 'Instagram 2nd',
    side: 'personal',
    approved: true,
    approvedBy: 'Ada',
  })
  await studio.reaches(job, 'posting')

  // The post ends while a list that still holds it is on its way.
  let isHeld = false
  studio.on('GET /link/jobs', async () => {
    const listing = studio.listing('jobs')
    isHeld = true
    published.resolve('DONE')
    await idle(bench)
    return listing
  })
  await vi.waitUntil(() => isHeld)
  await studio.polled()
  expect(statusesOf(job)).toEqual(['claimed', 'posting', 'done'])
  expect(bench.events.filter(({ type }) => type === 'approval.request')).toEqual([])
  expect(notesOf(bench)).toEqual([
    expect.stringContaining('Approved in Studio by Ada, so it posts by itself'),
    'Posted to Instagram 2nd: "Spring". Studio now shows it as posted.',
  ])
  const [call] = bench.model.calls
  expect(taskOf(call)).toContain(
    '(the PERSONAL side). Start at https://www.instagram.com/.\nThis is the SECOND',
  )
  expect(taskOf(call)).toContain(
    '(likely: cred:LOGIN_ACME_INSTAGRAM:username / cred:LOGIN_ACME_INSTAGRAM) and',
  )
  expect(toolsOf(call)).toHaveLength(14)
})

test('Deny has the post discarded, and so can an approved one be once its app is unlinked', async () => {
  await using bench = await start()
  await using studio = await withLinkedApp(bench)
  bench.model.reply(READY, 'CANCELLED')
  const job = studio.addPost({ mediaUrl: '/media/photo', approved: 'false' })
  await answerCard(bench, 'deny')
  await idle(bench)
  expect(statusesOf(job)).toEqual(['claimed', 'ready', 'cancelled'])
  expect(tailOf(bench.model.calls[1]).at(-1)).toMatch(/^user: The user said no/)
  expect(readFileSync(photoOf(bench, job), 'utf8')).toBe(PHOTO)

  bench.model.reply(() => bench.post(`/api/applinks/${studio.link.id}/unlink`).then(() => READY))
  studio.addPost({ approved: true })
  await answerCard(bench, 'deny')
  await idle(bench)
  expect(ordersToPublish(bench)).toBe(0)
})

test('what keeps a post from going out is told to the app and the chat, and its photo stays', async () => {
  await using bench = await start()
  await using studio = await withLinkedApp(bench)
  async function fails(
    reason: string,
    replies: Parameters<typeof bench.model.reply>,
    mediaUrl = '/media/photo',
  ) {
    bench.model.reply(...replies)
    const job = studio.addPost({ approved: true, mediaUrl })
    await studio.reaches(job, 'failed')
    await idle(bench)
    expect(job.reports.at(-1)!.note).toContain(reason)
    expect(notesOf(bench).at(-1)).toContain(reason)
    expect(existsSync(photoOf(bench, job))).toBe(replies.length > 0)
  }
  await fails('Sign in to Instagram in the Browser panel', ['SIGN-IN NEEDED: Instagram'])
  await fails('It is there already: look', ['BLOCKED: It is there already: look'])
  await fails('It is not done', [READY, 'It is not done'])
  await fails('Studio returned 404 for the file.', [], '/media/gone')

  const stranger = await new FakeServer().listen()
  onTestFinished(() => stranger.close())
  await fails('does not lie at its own address', [], stranger.origin.replace('http://', '@'))
  expect(stranger.requests).toEqual([])

  await bench.delete(`/api/chats/${bench.app.store.settings.appLinkChatId}`)
  const { prepare } = config.postingPatience
  onTestFinished(() => void Object.assign(config.postingPatience, { prepare }))
  config.postingPatience.prepare = 1
  await fails('The agent stopped.', [never])
})

test("another PC's job is neither run nor reported", async () => {
  await using bench = await start()
  await using studio = await withLinkedApp(bench)
  const jobs = [studio.addPost({ status: 'posting', deviceId: 8 }), studio.addPost({ isContested: true })]
  await studio.reaches(jobs[1], 'claimed')
  await studio.polled()
  await idle(bench)
  expect([jobs.flatMap(statusesOf), notesOf(bench), bench.app.agents.list()]).toEqual([[], [], []])
})

const update = async ({ app }: Bench) => {
  await app.agents.pauseForRestart()
  await vi.waitUntil(() => !app.appLinks!.running.size)
  await app.agents.resumeAfterRestart()
}

test.each([
  ['a restart', (bench: Bench) => bench.restart(), []],
  ['a restart of which the app has heard nothing', (bench: Bench) => bench.restart(), ['posting']],
  ['a pause for an update', update, []],
])('after %s a post that was going out asks, also when it was approved', async (_, interrupt, loses) => {
  await using bench = await start()
  await using studio = await withLinkedApp(bench)
  studio.loses = loses
  bench.model.reply(READY, never, never)
  const job = studio.addPost({ approved: true })
  await vi.waitUntil(() => ordersToPublish(bench))
  await interrupt(bench)
  // The new run calls the job "claimed", and is cut off as well.
  await vi.waitUntil(() => bench.model.calls.length === 3 && job.status === 'claimed')
  bench.model.answer = READY
  await interrupt(bench)

  expect((await nextCard(bench)).summary).toContain('may already be online')
  await answerCard(bench, 'deny')
  await idle(bench)
  expect(ordersToPublish(bench)).toBe(1)
  expect(statusesOf(job)).not.toContain('failed')
  expect(bench.app.agents.list().map(({ status }) => status)).toEqual(['done', 'interrupted', 'interrupted'])
})

test('a quit is no answer to the card, and a post whose end the app has not heard of asks again', async () => {
  await using bench = await start()
  await using studio = await withLinkedApp(bench)
  studio.loses = ['done']
  bench.model.reply(READY, READY, 'DONE', READY)
  const job = studio.addPost()
  await nextCard(bench)
  await bench.restart()
  expect((await nextCard(bench)).summary).not.toContain('already')
  await answerCard(bench, 'allow')
  expect((await nextCard(bench)).summary).toContain('may already be online')
  expect(statusesOf(job)).not.toContain('cancelled')
  expect(notesOf(bench)).toContain(
    'Posted to Instagram: "Spring". Studio could not be told, and may send it again.',
  )
})

test.each([
  ['All set.\n**Ready:** click Share\nAnything else?', 'click Share', false, ''],
  ['It was there already: not done', undefined, false, ''],
  ['Not READY: nothing is DONE: yet', undefined, false, ''],
  ['Done with the caption, but Share is grey', undefined, false, ''],
  ['Clicked.\n- **DONE**', undefined, true, ''],
  ['**DONE: https://x/y**', undefined, true, 'https://x/y'],
  ['done: [https://x/y](https://x/y),', undefined, true, 'https://x/y'],
])('how %j is read', (answer, ...read) => {
  expect([readyLineOf(answer), saysDone(answer), addressIn(answer)]).toEqual(read)
})
