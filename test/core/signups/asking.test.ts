import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { WebSocketServer } from 'ws'
import type { ToolArgs } from '../../../common/tools.ts'
import { callTool } from '../../../core/loop/call-tool.ts'
import { browserUser, Site, withBrowser } from '../../fakes/browser.ts'
import { type Bench, start } from '../../start.ts'
import { call, permitSite } from './permit-site.ts'

const toolOf = ({ app }: Bench, name: string) => app.tools.forMain().find((tool) => tool.name === name)!

async function nextCard({ app }: Bench) {
  await expect.poll(() => app.approvals.list()).toHaveLength(1)
  return app.approvals.list()[0]
}

test('a form goes out only after Allow, whatever is trusted', async () => {
  const { url, sent } = await permitSite()
  await using bench = await start({ settings: { alwaysAllow: ['signup_submit', 'signup_needs_you'] } })
  await using browser = withBrowser(bench)
  const { store, signups, agents } = bench.app
  const risks = [...Object.keys(store.settings.approvalPolicy), 'submit', 'handoff']
  Object.assign(store.settings.approvalPolicy, Object.fromEntries(risks.map((risk) => [risk, 'auto'])))
  await bench.post('/api/identities', { name: 'Orvane' })
  await bench.post('/api/vault', { service: 'permits', label: 'main', password: 'wombat-1' })
  const persons = browser.newTab()

  const fields = { email: 'ada@orvane.example', Password: 'guessed-2' }
  const submit = call('signup_submit', { ref: 3, what: 'the registration', site: 'Permits', fields })
  bench.model.reply(
    call('browser_open', { url, identity: 'Orvane' }),
    call('browser_type', { ref: 1, text: fields.email }),
    call('browser_fill_secret', { ref: 2, vault_path: 'permits' }),
    call('signup_needs_you', { what: 'Accept the terms' }),
    submit,
    submit,
    'The account is made.',
  )
  browser.touch()
  const { id } = await bench.post('/api/signups', { site: 'Permits', url, identity: 'Orvane' })
  const { agentId } = await bench.post(`/api/signups/${id}/start`)
  const answer = (card: { id: string }, decision: string) =>
    bench.post(`/api/approvals/${card.id}`, { decision })

  const turn = await nextCard(bench)
  expect(turn.labels).toEqual({ allow: 'Done', deny: 'Skip' })
  expect(signups!.get(id)).toMatchObject({ status: 'waiting for you', statusNote: 'Accept the terms' })
  const shown = browser.state().tabs.find((tab) => tab.id === browser.active)
  expect(shown).toMatchObject({ url, identity: { name: 'Orvane' } })
  await bench.event('browser.show')
  await answer(turn, 'allow')

  const first = await nextCard(bench)
  expect(first.summary).toBe(
    'Site: Permits\nPage: Join · 127.0.0.1\nSubmit: the registration\nButton: [3] “Create account”\nFields:\nemail: ada@orvane.example\nPassword: (from vault)',
  )
  await answer(first, 'deny')
  const second = await nextCard(bench)
  expect(sent()).toEqual([])
  expect(signups!.get(id)!.status).toBe('working')

  // The agent's form is sent, whichever tab the person looks at.
  browser.switchTo(persons)
  await answer(second, 'allow')
  await agents.wait([agentId], 60_000)
  await expect.poll(sent).toEqual(['email=ada%40orvane.example&password=wombat-1'])
  expect(signups!.get(id)).toMatchObject({ status: 'form submitted', statusNote: 'the registration' })
  const results = agents.get(agentId)!.parts.flatMap((part) => (part.type === 'tool' ? part.result : []))
  expect(results[3]).toMatch(/The person says this step is done\. Take a new snapshot and go on\.$/)
  expect(results[5]).toMatch(
    /^Submitted: the registration \(button \[3\]\) Now at .* taken before submitting\.\n\nPage: [\s\S]*Welcome/,
  )
  expect(JSON.stringify([bench.events, bench.model.requests, agents.list()])).not.toMatch(/wombat|guessed/)
})

test('the agent cannot send the form by itself, before or after a Deny; the person still can', async () => {
  const { url, sent } = await permitSite()
  await using bench = await start()
  await using browser = withBrowser(bench)
  const { signups, agents, approvals } = bench.app
  bench.model.reply(
    call('browser_open', { url }),
    call('browser_type', { ref: 1, text: 'ada', submit: true }),
    call('browser_click', { ref: 2 }),
    call('browser_press', { key: 'Enter' }),
    call('signup_submit', { ref: 3, what: 'the registration' }),
    call('browser_click', { ref: 3 }),
    'I was told not to submit.',
  )
  const { id, agentId } = signups!.start(signups!.add({ url }).id)
  approvals.resolve((await nextCard(bench)).id, 'deny')
  await agents.wait([agentId!], 60_000)

  const steps = agents.get(agentId!)!.parts.filter((part) => part.type === 'tool')
  expect(steps.map(({ status }) => status)).toEqual(['done', 'error', 'done', 'error', 'denied', 'error'])
  expect(steps[5].result).toContain('Only signup_submit sends it')
  expect(sent()).toEqual([])
  await browser.click(3)
  await expect.poll(sent).toEqual(['email=ada&password='])
  expect(signups!.get(id)).toMatchObject({ status: 'blocked', statusNote: 'I was told not to submit.' })
})

test('a form counts as submitted only when the page has sent it', async () => {
  const site = await new Site().listen()
  onTestFinished(() => site.close())
  const url = site.page(
    '/join',
    `<title>Join</title><form method=post action=/welcome><input name=company aria-label=Company required>
    <label><input type=checkbox name=terms>Terms</label><label><input type=checkbox name=news>News</label>
    <button>Join</button></form><button onclick="fetch('/welcome', { method: 'POST', body: 'by script' })">Send</button>`,
  )
  site.on('POST /welcome', (_, res) => void res.end('Welcome'))
  await using bench = await start()
  await using _browser = withBrowser(bench)
  const { signups, agents, approvals } = bench.app
  bench.app.events.listen((type) => {
    if (type === 'approval.request') approvals.resolve(approvals.list()[0].id, 'allow')
  })
  const submit = (ref: number) => call('signup_submit', { ref, what: 'the registration' })
  const ticks = [2, 3].map((ref) => call('browser_click', { ref }).tools[0])
  bench.model.reply(
    call('browser_open', { url }),
    submit(4),
    call('browser_type', { ref: 1, text: 'Orvane' }),
    { tools: ticks },
    submit(4),
    call('browser_open', { url }),
    submit(5),
    'Joined.',
  )
  const { id, agentId } = signups!.start(signups!.add({ url }).id)
  await agents.wait([agentId!], 60_000)
  const results = agents.get(agentId!)!.parts.flatMap((part) => (part.type === 'tool' ? part.result : []))
  expect(results[1]).toMatch(/^Error: \[4\] was clicked, but nothing was sent\. .*"Company": Please fill/)
  expect(results[5]).toMatch(/^Submitted: the registration[\s\S]*Welcome/)
  expect(results[7]).toMatch(/^Submitted: the registration/)
  expect(site.visits('/welcome').map(({ body }) => body)).toEqual([
    'company=Orvane&terms=on&news=on',
    'by script',
  ])
  expect(signups!.get(id)!.history.map(({ status }) => status)).toEqual([
    'queued',
    'working',
    'form submitted',
    'form submitted',
  ])
})

test('a form that a script sends in its own way never counts as unsent', async () => {
  const site = await new Site().listen()
  onTestFinished(() => site.close())
  const sockets = new WebSocketServer({ port: 0 })
  onTestFinished(() => sockets.close())
  await using bench = await start()
  await using _browser = withBrowser(bench)
  const { approvals } = bench.app
  bench.app.events.listen((type) => {
    if (type === 'approval.request') approvals.resolve(approvals.list()[0].id, 'allow')
  })
  const ctx = { agentId: 'a_1', agentName: 'Scout' }
  const address = `'/join?mail=' + encodeURIComponent(mail.value)`
  const seen = /^Submitted: the newsletter/
  const unseen = /^\[2\] was clicked\. No form was seen to go out; it may have been sent[\s\S]*Thanks/
  const marked = `setTimeout(() => { fetch('/join', { method: 'POST' }); mail.ariaInvalid = false }, 150)`
  const ways: [script: string, outcome: RegExp, marks?: string][] = [
    [`document.head.append(Object.assign(document.createElement('script'), { src: ${address} }))`, seen],
    [`fetch(${address})`, seen],
    [`new Image().src = ${address}`, seen],
    [`navigator.sendBeacon('/join', new URLSearchParams({ mail: mail.value }))`, seen],
    [`navigator.sendBeacon('/count', 'clicked')`, unseen],
    [
      `document.body.append(Object.assign(document.createElement('iframe'), { src: '/are-you-human' }))`,
      unseen,
    ],
    [marked, seen, 'aria-invalid=true'],
    [`socket.send(mail.value); mail.ariaInvalid = true`, seen],
  ]
  for (const [script, outcome, marks = ''] of ways) {
    const url = site.page(
      '/letter',
      `<form><input id=mail ${marks}><button>Join</button></form><script>socket = new WebSocket('ws://localhost:${(sockets.address() as AddressInfo).port}'); document.forms[0].onsubmit = (event) => {
        event.preventDefault()
        document.body.append('Thanks')
        ${script}
      }</script>`,
    )
    const use = browserUser(bench, ctx)
    await use('open', { url })
    await use('type', { ref: 1, text: 'ada@orvane.example' })
    const args = { ref: 2, what: 'the newsletter' }
    const { text } = (await callTool(bench.app, toolOf(bench, 'signup_submit'), args, ctx))!
    expect(text, script).toMatch(outcome)
  }
})

test("when its tab was closed meanwhile, Allow presses nothing in another agent's tab", async () => {
  const { url, sent } = await permitSite()
  await using bench = await start()
  await using browser = withBrowser(bench)
  const { id } = await bench.post('/api/signups', { site: 'Permits' })
  const [one, other] = ['a_1', 'a_2'].map((agentId) => ({ agentId, agentName: 'Sign-up: Permits' }))
  for (const ctx of [one, other]) await browserUser(bench, ctx)('open', { url })

  const submitted = callTool(bench.app, toolOf(bench, 'signup_submit'), { ref: 3, what: 'it', id }, one)
  const card = await nextCard(bench)
  browser.closeTab()
  bench.app.approvals.resolve(card.id, 'allow')
  await expect(submitted).rejects.toThrow('Your browser tab is empty')
  expect(sent()).toEqual([])
  expect(bench.app.signups!.get(id)!.status).toBe('queued')
})

test('the cards say what is asked and show no password, also where there is no browser', async () => {
  await using bench = await start()
  const submit = (fields: unknown) => ['signup_submit', { fields }] as const
  const cases: [name: string, args: ToolArgs, ending: string][] = [
    [...submit(null), 'Submit: the form\nFields:\n(no fields)'],
    [...submit({}), 'Fields:\n(no fields)'],
    [...submit('name Ada, PWD = x1 and more'), '\nname Ada, PWD: (from vault) and more'],
    [...submit('{"password": "x y", "age": 3}'), 'Fields:\npassword: (from vault)\nage: 3'],
    [
      ...submit({ passport: 7, login: { token: 'x' } }),
      '\npassport: (from vault)\nlogin: {"token":"(from vault)"}',
    ],
    ['signup_needs_you', {}, 'Your turn: a step only you can do'],
    [
      'signup_needs_you',
      { what: 'A code', steps: 'Say:  click Verify\n\nread it' },
      'Your turn: A code\nSteps:\n- say: click Verify\n- say: read it',
    ],
  ]
  for (const [name, args, ending] of cases) {
    const run = callTool(bench.app, toolOf(bench, name), args, {})
    const { id, summary } = await nextCard(bench)
    expect(summary.slice(-ending.length)).toBe(ending)
    bench.app.approvals.resolve(id, 'allow')
    await expect(run).rejects.toThrow('needs the Brennic AI desktop app')
  }
})
