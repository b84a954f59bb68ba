import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Chat } from '../../../common/chats/chats.ts'
import { messageText } from '../../../common/chats/message-text.ts'
import type { Client } from '../../client.ts'
import { startProcess } from '../../core-process.ts'
import { Site, withBrowser } from '../../fakes/browser.ts'
import type { ReceivedRequest } from '../../fakes/http-server.ts'
import type { ModelServer } from '../../fakes/model-server.ts'
import { openWebDoor, webUser } from '../../fakes/web-door.ts'
import { type Bench, freshFolder } from '../../start.ts'
import { allAgents, statuses, taskOf, toolsOf } from '../agents/crew.ts'
import { members, NOT_FOUND } from '../playbooks/members.ts'
import { never, refuse, use } from '../research/script.ts'
import { begin, ended, focusBench, idIn, numberOf, saved, TARGET, vote, voting, well } from './script.ts'

const LOCAL = { provider: 'local', id: 'fake/small-free', server: 'fake' } as const
const UNKNOWN_FINDING = { status: 400, message: 'Unknown finding' }
const PASSWORD = 'Tr0ub4dor'
const HIDDEN = '(kept as a hidden secret for this run)'
const logins = [{ role: 'nurse', username: 'ines', password: PASSWORD }]

const read = (...path: string[]) => readFileSync(join(...path), 'utf8')
const passwordSlots = ({ app }: Bench) =>
  [...app.store.secrets.keys()].filter((slot) => slot.startsWith('vault:'))

/** The model of a chat calls the tool. */
async function askIn(client: Client, model: ModelServer, args = {}, chat = {}) {
  const { id: chatId } = await client.post('/api/chats', chat)
  model.reply({
    tools: [{ name: 'focus_group', args: { name: 'Lunch', target: TARGET, count: 3, ...args } }],
  })
  const { parts } = await client.ask(chatId, 'Run a focus group')
  const step = parts.find((part) => part.type === 'tool')!
  return { id: idIn(step.result!), chatId, step }
}

async function notes(client: Client, chatId: string): Promise<string[]> {
  const { messages }: Chat = await client.get(`/api/chats/${chatId}`)
  return messages
    .filter((note) => note.role === 'assistant' && note.source === 'focus-group')
    .map(messageText)
}

test('three testers judge a description, one in vain, and the person drops a finding', async () => {
  const { bench, play, asked } = await focusBench()
  const folder = await freshFolder()
  writeFileSync(join(folder, 'form.txt'), 'Soup costs 4.50.')
  play({ tester: (call) => (numberOf(call) === 2 ? 'Looks fine.' : well.tester(call)) })
  const { id, chatId } = await askIn(bench, bench.model, { audience: 'ward staff', context_paths: [folder] })
  expect((await voting(bench, id)).findings.map(({ severity }) => severity)).toEqual([4, 3, 2])
  expect(await use(bench, 'focus_group_status')).toBe(
    `- ${id} "Lunch": waiting_for_vote, 3 testers, 2 reports`,
  )
  expect(toolsOf(asked('tester')[0])).toEqual([])
  expect(taskOf(asked('tester')[0])).toContain('Soup costs 4.50.')
  expect(asked('tester').filter((call) => numberOf(call) === 2).length).toBeGreaterThan(3)
  expect(taskOf(asked('moderator')[0])).toContain('(did not finish: its answer is no report: Looks fine.)')
  expect(taskOf(asked('moderator')[0])).not.toContain('Soup costs')

  for (const keep of [['f1', 'f9'], 'f1', undefined])
    await expect(vote(bench, id, keep)).rejects.toMatchObject(UNKNOWN_FINDING)
  await vote(bench, id, ['f1', 'f3'])
  const { cp, status, unfinished } = await ended(bench, id)
  await expect(vote(bench, id, [])).rejects.toMatchObject(NOT_FOUND)
  expect([status, unfinished]).toEqual(['done', { testers: 1, moderator: 0 }])

  const [note, ...others] = await notes(bench, chatId)
  expect(others).toEqual([])
  expect(note).toContain('2 of 3 testers sent a report; 1 never finished')
  expect(note).toContain(
    'Kept (human-confirmed): The total ignores the second meal; The bin icon has no name',
  )
  expect(note).not.toMatch(/Send does nothing|second click|automation|[{`]/)
  expect(readdirSync(cp.dir!)).toEqual([
    '1 Night nurse.md',
    '2 Office admin.md',
    '3 Voice-only clerk.md',
    'report.md',
    'testers.json',
  ])
  expect(read(cp.dir!, '2 Office admin.md')).toContain(
    '- Did not finish: its answer is no report: Looks fine.',
  )
  expect(read(cp.dir!, 'report.md')).toContain(`| 2 | Office admin | laptop | - | - | did not finish |
| 3 | Voice-only clerk | laptop | 7 | yes | Quick / but it cannot count. |

Average ease of use: 6.0 (2 of 3 testers gave a score).`)
  expect(JSON.parse(read(cp.dir!, 'testers.json'))[0]).toMatchObject({
    n: 1,
    finished: true,
    ease: 5,
    daily: 'no',
  })
})

test('three testers sign in to a local site, each at an address of their own, and the password shows nowhere', async () => {
  const { bench, play, asked } = await focusBench()
  await using browser = withBrowser(bench)
  const { approvalPolicy } = bench.app.store.settings
  bench.app.store.saveSettings({ approvalPolicy: { ...approvalPolicy, browser: 'auto', secret: 'auto' } })
  const site = await new Site().listen(0, '0.0.0.0')
  onTestFinished(() => site.close())
  const target = site.page(
    '/app',
    '<form method="post" action="/in"><input type="password" name="word"></form>',
  )
  site.on('POST /in', () => ({ welcome: true }))
  play({
    tester(call) {
      const [, url, vault_path] = taskOf(call).match(/^Open (\S+) .* vault_path "(.*?)"/m)!
      const steps = [
        { name: 'browser_open', args: { url } },
        { name: 'browser_click', args: { ref: 99 } },
        { name: 'browser_fill_secret', args: { ref: 1, vault_path, submit: true } },
      ]
      const step = steps[call.body.messages.filter(({ role }: { role: string }) => role === 'tool').length]
      return step ? { tools: [step] } : well.tester(call)
    },
  })
  const { id, chatId, step } = await askIn(bench, bench.model, { target, logins, per_tester_hosts: true })
  await voting(bench, id)
  await vi.waitUntil(() => site.visits('/in').length === 3)
  const signIns = site.visits('/in').map(({ headers, body }) => `${headers.host!.split(':')[0]} ${body}`)
  expect(signIns.sort()).toEqual([2, 3, 4].map((n) => `127.0.0.${n} word=${PASSWORD}`))
  expect(toolsOf(asked('tester')[0])).toHaveLength(11)
  expect(step.args.logins).toEqual([{ ...logins[0], password: HIDDEN }])
  expect(passwordSlots(bench)).toEqual([`vault:fg-${id}-1`])

  expect(browser.tabs.size).toBe(3)
  const [takenOver] = browser.tabs.keys()
  await browser.beginTakeover(takenOver)
  const personsOwn = browser.newTab()

  await vote(bench, id, [])
  const { cp } = await ended(bench, id)
  expect(passwordSlots(bench)).toEqual([])
  expect([...browser.tabs.keys()]).toEqual([takenOver, personsOwn])
  expect(cp.report).toContain('Kept (human-confirmed): none')
  expect(read(cp.dir!, '1 Night nurse.md')).toMatch(/\(signed in as ines\)\n.* s, 3 browser steps, 1 failed/)
  await bench.ask(chatId, 'Thank you')
  // The replays of the closed tabs are still being removed.
  await expect.poll(() => readdirSync(join(bench.dir, 'browser-traces'))).toEqual([takenOver])
  const files = [bench.dir, cp.dir!]
    .flatMap((folder) => readdirSync(folder, { recursive: true, withFileTypes: true }))
    .filter((entry) => entry.isFile() && /\.(jsonl?|md|txt|log)$/.test(entry.name))
    .filter(({ parentPath }) => !parentPath.startsWith(join(bench.dir, 'engine')))
    .map(({ parentPath, name }) => read(parentPath, name))
  expect(JSON.stringify([files, bench.events, bench.model.calls.map(({ body }) => body)])).not.toContain(
    PASSWORD,
  )

  const retry = bench.post('/api/recovery/retry', { chatId, tool: step.name, args: step.args })
  await expect(retry).rejects.toThrow('The test passwords of an earlier call are not kept.')
})

test('a password is hidden however a model writes the logins, and a login without one is not sent to the vault', async () => {
  const { bench, play, asked } = await focusBench()
  const { redactArgs } = bench.app.tools.forMain().find(({ name }) => name === 'focus_group')!
  for (const written of [logins[0], JSON.stringify(logins), JSON.stringify(logins[0]), [`ines:${PASSWORD}`]])
    expect(JSON.stringify(redactArgs!({ logins: written }))).not.toContain(PASSWORD)

  play({ tester: never })
  const given = [{}, { role: 'nobody' }, { username: 'guest' }, { vault: ' STAFF ', password: PASSWORD }]
  const id = await begin(bench, { target: 'https://lunch.example', count: 0.5, logins: given })
  expect(saved(bench.dir, id).logins).toEqual([
    { role: 'login 2', username: 'guest', vaultPath: '' },
    { role: 'login 3', username: '', vaultPath: 'STAFF' },
  ])
  const tester = await vi.waitUntil(() => asked('tester')[0])
  expect(taskOf(tester)).toContain('Open https://lunch.example/. Sign in as guest.\n')
  await expect(begin(bench, { target: ' ', logins })).rejects.toThrow('Give a target')
  expect(passwordSlots(bench)).toEqual([])
})

test('where the reports of all testers have no room in one request, each is read all the same', async () => {
  const { bench, play, asked } = await focusBench({
    signedIn: false,
    localWindow: 8192,
    settings: { chatModel: LOCAL },
  })
  const last = (call: ReceivedRequest) => `The last word of tester ${numberOf(call)}.`
  play({ tester: (call) => `${well.tester(call)}\n${'It took long. '.repeat(150)}${last(call)}` })
  await begin(bench, { count: 9 })
  const moderator = await vi.waitUntil(() => asked('moderator')[0])
  const summedUp = asked('summarist').map(taskOf).join()
  for (const call of asked('tester')) expect(summedUp).toContain(last(call))
  const task = taskOf(moderator)
  for (let n = 1; n <= 9; n++) expect(task).toContain(`### Tester ${n}`)
})

test('with only a local model, a large group is planned in batches and ends without moderator and chat', async () => {
  const { bench, play, asked } = await focusBench({ signedIn: false, settings: { chatModel: LOCAL } })
  play({ moderator: refuse })
  const { cp } = await ended(bench, await begin(bench, { count: 28, personas: ['Cook, 33', ' '] }))
  expect(asked('planner').map(numberOf).sort()).toEqual([2, 25])
  expect(readdirSync(cp.dir!).slice(0, 5)).toEqual([
    '01 Cook.md',
    '02 Night nurse.md',
    '03 Office admin.md',
    '04 Voice-only clerk.md',
    '05 Everyday user on a phone.md',
  ])
  expect(cp.report).toMatch(/^_The moderator did not finish.*\n\n## Tester 1: Cook\n\n## Persona/)
  expect(read(cp.dir!, 'report.md')).not.toMatch(/Crouton|1M/)
  await bench.event('toast', ({ text }) => text === `Focus group "Lunch" finished; saved to ${cp.dir}`)
})

test('without a single report no moderator invents findings, and the one note says so', async () => {
  const { bench, play, asked, downloads } = await focusBench()
  play({ planner: refuse, tester: refuse })
  const { id, chatId } = await askIn(bench, bench.model, { logins })
  expect((await ended(bench, id)).status).toBe('failed')
  expect(await notes(bench, chatId)).toEqual([
    expect.stringMatching(/^Focus group "Lunch" stopped with an error: no tester sent a report \(/),
  ])
  expect(asked('moderator')).toEqual([])
  expect([passwordSlots(bench), existsSync(downloads)]).toEqual([[], false])
})

test('a stop among the testers leaves nothing; in the vote it only ends the wait', async () => {
  const { bench, play, asked, downloads } = await focusBench()
  const late = await askIn(bench, bench.model, { logins })
  await voting(bench, late.id)
  play({ tester: never })
  const early = await askIn(bench, bench.model, { logins })
  await vi.waitUntil(() => asked('tester').length === 6)
  await expect(use(bench, 'focus_group_stop')).rejects.toThrow(/^2 focus groups are running; say which/)
  const lines = (await use(bench, 'focus_group_status')).split('\n')
  expect(lines.map((line) => line.split(' ')[1])).toEqual([late.id, early.id])

  await use(bench, 'focus_group_stop', { id: early.id })
  expect((await ended(bench, early.id)).status).toBe('stopped')
  await vi.waitFor(async () => expect((await statuses(bench)).slice(-3)).toEqual(Array(3).fill('stopped')))
  expect([await notes(bench, early.chatId), existsSync(downloads)]).toEqual([[], false])
  expect(passwordSlots(bench)).toEqual([`vault:fg-${late.id}-1`])

  expect(await use(bench, 'focus_group_stop')).toBe('Stopping focus group "Lunch".')
  expect(await ended(bench, late.id)).toMatchObject({ status: 'done', cp: { vote: { timedOut: true } } })
  expect(await notes(bench, late.chatId)).toEqual([expect.stringContaining('Send does nothing at first')])
})

test('killed among the testers, in the vote and while its note waits, it repeats no report and posts once', async () => {
  const dir = await freshFolder()
  const { bench, play, asked, downloads } = await focusBench({ dir })
  const { model } = bench
  await bench.quit()
  play({ tester: (call) => (numberOf(call) === 2 ? never() : well.tester(call)) })
  await using first = await startProcess(dir)
  const { id, chatId } = await askIn(first, model, { logins })
  await vi.waitUntil(async () => `${await statuses(first)}` === 'done,running,done' && asked('tester')[2])
  await first.kill()

  play()
  await using second = await startProcess(dir)
  const before = await vi.waitUntil(async () => (await second.get('/api/state')).focusGroups[0])
  expect(read(dir, 'secrets.json')).toContain(`vault:fg-${id}-1`)
  await second.kill()

  await using third = await startProcess(dir)
  model.reply({ text: ['Half', never()] })
  await third.post(`/api/chats/${chatId}/send`, { text: 'And meanwhile?' })
  await third.event('msg.part')
  expect(await vi.waitUntil(async () => (await third.get('/api/state')).focusGroups[0])).toEqual(before)
  await vote(third, id, ['f1'])
  await vi.waitUntil(() => saved(dir, id).cp.dir)
  await expect(vote(third, id, [])).rejects.toMatchObject(UNKNOWN_FINDING)
  await third.kill()

  await bench.launch()
  expect((await ended(bench, id)).cp.report!.match(/## Human vote/g)).toHaveLength(1)
  expect(await notes(bench, chatId)).toHaveLength(1)
  expect(asked('tester').map(numberOf).sort()).toEqual([1, 2, 2, 3])
  expect([asked('planner').length, asked('moderator').length, (await allAgents(bench)).length]).toEqual([
    1, 1, 4,
  ])
  expect([readdirSync(downloads).length, passwordSlots(bench)]).toEqual([1, []])
})

test("a private chat's run has no file, and its password does not outlast a restart", async () => {
  const { bench, play, asked } = await focusBench()
  play({ tester: never })
  const { step } = await askIn(bench, bench.model, { logins }, { private: true })
  expect(step.result).toContain('This chat is private')
  await vi.waitUntil(() => asked('tester').length === 3)
  expect([passwordSlots(bench).length, existsSync(join(bench.dir, 'focus-groups'))]).toEqual([1, false])
  await bench.restart()
  await vi.waitUntil(() => !passwordSlots(bench).length)
})

test('a vote is not for members of an organisation, and without one every finding stays', async () => {
  const { bench } = await focusBench()
  await using people = await members(bench)
  await using guest = await openWebDoor(bench.app, webUser('gus@acme.example'))
  const id = await begin(bench)
  await voting(bench, id)
  await expect(begin(people.ann)).rejects.toThrow('No tool focus_group')
  for (const member of [people.ann, guest]) {
    await expect(vote(member, id, [])).rejects.toMatchObject({ status: 403 })
    expect((await member.get('/api/state')).focusGroups).toEqual([])
    expect(member.events.filter(({ type }) => type === 'focusgroup')).toEqual([])
  }

  vi.stubEnv('BRENNIC_VOTE_TIMEOUT_MS', '-1')
  const { cp } = await ended(bench, await begin(bench))
  expect(cp.voteFindings!.map(({ dropped }) => dropped)).toEqual([false, false, false])
  expect(cp.report).toMatch(/at first"\.\n\nConfirm each finding before fixing it\.$/)
})
