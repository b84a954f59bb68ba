/*
 * Checks when a tool call has to wait for a person, and what each answer changes. The first tests
 * go the whole way: the fake model calls a tool, a card appears as an event, the test answers it
 * over HTTP, and the result goes back to the model. The later ones talk to the approvals object
 * directly, where a request is a promise that stays open until it is resolved or its caller gives
 * up. The host keeps its trust in the settings; a member's grant is kept per person in a file.
 */
import { readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { ApprovalDecision } from '../../../common/approvals.ts'
import type { CallerContext, RiskName } from '../../../common/tools.ts'
import { createTenantApp } from '../../../core/organisation.ts'
import { start } from '../../start.ts'
import { fakeTool } from './fake-tool.ts'

const LOCAL = { provider: 'local', id: 'fake/small-free', server: 'fake' }

test('a step that must ask does nothing before the answer; trusted, it never asks again', async () => {
  const written: string[] = []
  const write = fakeTool('write_note', {
    risk: 'write',
    summary: ({ text }) => `Write ${text}`,
    run: async ({ text }) => void written.push(text),
  })
  await using bench = await start({ tools: [write] })
  const { id } = await bench.post('/api/chats')
  // One round with the model. The answer is not awaited before the card is dealt with, because it
  // cannot finish until then. Without a decision no card is expected, and one that came would
  // leave the round hanging until the test times out.
  const turn = async (text: string, decision?: ApprovalDecision) => {
    bench.model.reply({ tools: [{ name: 'write_note', args: { text } }] }, 'Well.')
    const answer = bench.ask(id, `Write ${text}`)
    if (decision) {
      const card = await bench.event('approval.request', ({ args }) => args.text === text)
      expect(card).toMatchObject({ tool: 'write_note', summary: `Write ${text}`, chatId: id })
      expect(written).not.toContain(text)
      expect(await bench.post(`/api/approvals/${card.id}`, { decision })).toEqual({ ok: true })
      // A card takes one answer. A late allow must not overturn a deny.
      expect(await bench.post(`/api/approvals/${card.id}`, { decision: 'allow' })).toEqual({ ok: false })
    }
    const { parts } = await answer
    return { step: parts[0], told: bench.model.calls.at(-1)!.body.messages.at(-1).content }
  }

  const denied = await turn('one', 'deny')
  expect(denied.step).toMatchObject({
    status: 'denied',
    meta: { recovery: { headline: 'You said no to this step' } },
  })
  expect(denied.told).toBe(
    'The user denied this action. Do not retry it; ask the user or choose another approach.',
  )
  await turn('two', 'allow')
  await turn('three', 'always')
  // The trust has to be in the settings before the next round, which answers no card. The restart
  // after it shows that the trust is also kept on disk.
  await bench.event('settings', ({ alwaysAllow }) => alwaysAllow.includes('write_note'))
  await turn('four')
  await bench.restart()
  await turn('five')
  expect(written).toEqual(['two', 'three', 'four', 'five'])
})

test('a step that asks does so also when the model has written its call as text', async () => {
  await using bench = await start({
    tools: [fakeTool('write_note', { risk: 'write' })],
    server: 'llama-server',
  })
  bench.model.writesCalls = 'fenced'
  bench.model.reply({ tools: [{ name: 'write_note', args: { text: 'one' } }] }, 'Well.')
  const { id } = await bench.post('/api/chats', { model: LOCAL })
  const answer = bench.ask(id, 'Write one')
  const card = await bench.event('approval.request')
  expect(card).toMatchObject({ tool: 'write_note', args: { text: 'one' } })
  await bench.post(`/api/approvals/${card.id}`, { decision: 'deny' })
  // There are exactly two parts, so the call that the model wrote as text has become a step and
  // does not also show up as text.
  expect((await answer).parts).toMatchObject([{ status: 'denied' }, { text: 'Well.' }])
  expect(bench.model.refused).toEqual([])
})

test('which steps ask', async () => {
  await using bench = await start({ settings: { alwaysAllow: ['trusted', 'signup_submit', 'read_file'] } })
  const { approvals: host } = bench.app
  const { approvals: organisation, store } = createTenantApp(bench.app, { id: 'acme' })
  // The saved policy has no entry for exec, and reading is set to ask. That is why a plain read
  // can ask in the organisation while it does not on the host.
  const { exec, ...policy } = store.settings.approvalPolicy
  store.saveSettings({ alwaysAllow: ['trusted', 'read_file'], approvalPolicy: { ...policy, read: 'ask' } })
  organisation.grantAll('ann@acme.example')

  const ann = { owner: 'ann@acme.example' }
  const bob = { owner: 'bob@acme.example' }
  // An unknown risk asks. Submitting a signup asks even if it is trusted, approved automatically
  // or covered by a grant. In the organisation, trust works for an ordinary tool but not for
  // read_file, though both are in the same list.
  const asks: [
    on: typeof host,
    tool: string,
    risk: RiskName | undefined,
    ctx: CallerContext,
    asks: boolean,
  ][] = [
    [host, 'any', 'read', {}, false],
    [host, 'any', 'write', {}, true],
    [host, 'any', 'publish', {}, true],
    [host, 'any', undefined, {}, true],
    [host, 'trusted', 'exec', {}, false],
    [host, 'any', 'exec', { autoApprove: true }, false],
    [host, 'signup_submit', 'submit', { autoApprove: true }, true],
    [host, 'list_pcs', 'pc-link', {}, false],
    [organisation, 'any', 'write', bob, true],
    [organisation, 'trusted', 'write', bob, false],
    // Trust never reaches a member's own PC.
    [organisation, 'read_file', 'read', bob, true],
    [organisation, 'run_powershell', 'exec', bob, true],
    [organisation, 'run_powershell', 'exec', ann, false],
    [organisation, 'signup_submit', 'submit', ann, true],
  ]
  for (const [on, tool, risk, ctx, expected] of asks) {
    // The row stands on both sides, so a failure shows which one it was.
    expect([tool, risk, ctx, on.needed(tool, risk, ctx)]).toEqual([tool, risk, ctx, expected])
  }
  expect(organisation.remoteApproved('run_powershell', ann)).toBe(true)
  expect(organisation.remoteApproved('run_powershell', bob)).toBe(false)
})

test("a member's Allow opens everything to them for 30 days, and nothing to others", async () => {
  await using bench = await start()
  const { approvals, store } = createTenantApp(bench.app, { id: 'acme' })
  const ask = (owner: string, risk: RiskName = 'exec') =>
    approvals.request({ tool: 'run_powershell', risk, args: { pc: ' Desk ' }, ctx: { owner } })
  // Four cards are open at once, and their promises are kept to see which answer settles which.
  const answers = [ask('ann'), ask('ann'), ask('ann', 'submit'), ask('bob')]
  const [first, , submit, bobs] = approvals.list()
  expect(first).toMatchObject({ allowAll: true, remotePc: true, pc: 'Desk', owner: 'ann' })

  // The answer to one card also settles the member's other exec card. The submit card stays open,
  // since a grant does not cover it, and so does the card of the other member.
  approvals.resolve(first.id, 'always')
  expect(approvals.list()).toEqual([submit, bobs])
  approvals.resolve(submit.id, 'allow')
  approvals.resolve(bobs.id, 'deny')
  expect(await Promise.all(answers)).toEqual(['allow', 'allow', 'allow', 'deny'])
  expect(store.settings.alwaysAllow).toEqual([])
  expect(Object.keys(approvals.grants())).toEqual(['ann'])

  const file = join(store.dir, 'pc-grants.json')
  const { ann } = JSON.parse(await readFile(file, 'utf8'))
  expect(ann.expiresAt - ann.grantedAt).toBe(30 * 86_400_000)
  // The file is changed under the running app: one grant ended a millisecond ago, the other is
  // still good. The next question has to read the file again, ask, and strike out the expired
  // entry.
  await writeFile(file, JSON.stringify({ ann: { ...ann, expiresAt: Date.now() - 1 }, bob: ann }))
  expect(approvals.needed('run_powershell', 'exec', { owner: 'ann' })).toBe(true)
  expect(JSON.parse(await readFile(file, 'utf8'))).toEqual({ bob: ann })
  expect([approvals.removeGrant('bob'), approvals.removeGrant('bob')]).toEqual([true, false])
  approvals.grantAll('ann')
  // With the file gone the grant is gone too, so no copy in memory may decide.
  await rm(file)
  expect(approvals.needed('run_powershell', 'exec', { owner: 'ann' })).toBe(true)
  expect(submit.labels).toEqual({ allow: 'Allow', deny: 'Deny' })
})

test('no question stays open when nobody waits for it', async () => {
  await using bench = await start()
  const { approvals } = bench.app
  const stop = new AbortController()
  const question = { tool: 'any', risk: 'write' as const }
  const open = approvals.request({ ...question, signal: stop.signal })
  stop.abort()
  expect(await open).toBe('deny')
  expect(await approvals.request({ ...question, signal: stop.signal })).toBe('deny')
  expect(await approvals.request({ ...question, ctx: { headless: true } })).toBe('deny')
  await bench.event('approval.resolved', ({ decision }) => decision === 'deny')
  // The last two requests are denied without a card: one comes with a signal that has already been
  // aborted, the other from a run that nobody watches.
  expect(bench.events.filter(({ type }) => type === 'approval.request')).toHaveLength(1)
})

test('a question with buttons of its own is never trusted', async () => {
  await using bench = await start()
  const { approvals, store } = bench.app
  const labels = { allow: 'Approve', deny: 'Cancel' }
  const answer = approvals.request({ id: 'ap_plan', tool: 'plan', risk: 'agents', labels })
  // This card offers no lasting trust, so always counts as a single allow and nothing is saved.
  approvals.resolve('ap_plan', 'always')
  expect(await answer).toBe('allow')
  expect(store.settings.alwaysAllow).toEqual([])
})
