/** The interface as a member of an organisation gets it: through the web front end, with a cookie and no token. */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { ElementHandle, HTTPRequest } from 'puppeteer-core'
import { expect, test, vi } from 'vitest'
import { answerWith } from '../core/sites/written.ts'
import { ANN, BOB, type FrontEnd, withFrontEnd } from '../fakes/web-front-end.ts'
import { freshFolder, start } from '../start.ts'
import { inPreview } from './components/artifacts/frames.ts'
import { openTab, shows } from './components/settings/tabs.ts'
import { inFrame, SITES } from './components/sites/panel.ts'
import { savedFile } from './downloads.ts'
import { clickAnswer, draftIn, gone, named, press, pressText, say, see, setNetwork } from './window.ts'

/** Waits until what a click has opened has asked for all that it shows: nothing new since the last look. */
function settled(front: FrontEnd): Promise<unknown> {
  let before = -1
  function isQuiet(): boolean {
    const hasGrown = front.forwarded > before
    before = front.forwarded
    return !hasGrown && !front.waiting.size
  }
  return vi.waitUntil(isQuiet, { interval: 120 })
}

/** The page looks whether the program is there: for a part that is missing, or, once it has noticed, for the news. */
const looksForProgram = (request: HTTPRequest) =>
  /^\/($|assets\/|api\/events)/.test(new URL(request.url()).pathname)

test('no panel, dialog or tab that a member is offered asks for anything of the host', async () => {
  await using bench = await start()
  const front = await withFrontEnd(bench)
  const page = await front.page(ANN)
  const faults: string[] = []
  page.on('pageerror', (error) => faults.push(String(error)))
  await say(page, 'Hello')
  await see(page, 'You said: Hello')

  async function look(button: ElementHandle): Promise<void> {
    await button.evaluate((button) => (button as HTMLElement).click())
    await settled(front)
    faults.push(...(await page.$$eval('.fault', (all) => all.map(({ textContent }) => textContent!))))
  }
  const buttons = await page.$$(':is(.frame-titlebar, .composer-toolbar) button')
  expect(buttons.length).toBeGreaterThan(25)
  for (const button of buttons) {
    await look(button)
    await page.keyboard.press('Escape')
  }
  await page.reload()
  await page.waitForSelector('#composer')
  await settled(front)
  await openTab(page, 'Accounts')
  await see(page, 'Shared key')
  const tabs = await page.$$(`${named('Settings sections')} button`)
  expect(tabs.length).toBeGreaterThan(5)
  let settings = ''
  for (const tab of tabs) {
    await look(tab)
    settings += await page.$eval('.settings-tab', (tab) => tab.textContent)
  }
  expect(settings).toContain('Toggle Agents panel')
  expect(settings).not.toMatch(/Toggle (Browser panel|Media settings)|Enable quick ask/)

  // Without a token the code host says how to get one.
  expect(front.refused.filter((line) => !line.includes('/api/github/'))).toEqual([])
  expect(faults).toEqual([])
})

test('a member works on their PC, sees sites and artifacts run, makes a library and takes a chat away', async () => {
  await using annsPc = await start()
  await using bench = await start()
  const front = await withFrontEnd(bench)
  await front.link(annsPc, ANN)
  const page = await front.page(ANN)
  expect(await page.$eval(named('Sign out'), (link) => link.getAttribute('href'))).toBe('/auth/logout')

  const content = '<p id="made">Sum</p><script>made.dataset.ran = 1</script>'
  bench.model.reply(
    { tools: [{ name: 'run_powershell', args: { command: 'echo hi' } }] },
    { tools: [{ name: 'create_artifact', args: { name: 'Sum', content } }] },
    'Both are done.',
  )
  await say(page, 'Say hi on my PC')
  await shows(page, 'on your default PC')
  await clickAnswer(page, 'button::-p-text(Allow all for 30 days)')
  await see(page, 'Both are done.')
  expect(JSON.stringify(bench.model.calls[1].body.messages.at(-1))).toMatch(/On .+exit code 0.*hi/)
  await inPreview(page, '[data-ran]')

  bench.model.reply(answerWith())
  const ann = await front.enter(ANN)
  const site = await ann.post('/api/sites', { name: 'Riverbend', goal: 'Sell.' })
  await press(page, SITES)
  await page.locator('.sites ::-p-text(Riverbend)').click()
  const preview = await inFrame(page, 'body[data-ran]')
  expect(await preview.$eval('h1', (heading) => getComputedStyle(heading).color)).toBe('rgb(1, 2, 3)')

  // No event of a site, a board or a playbook reaches a member, whose open panels follow the model all the same.
  await press(page, 'Open canvas board')
  await see(page, 'No cards yet')
  await page.locator('::-p-text(Playbook Library)').click()
  await see(page, 'No playbooks yet')
  const tools = [
    { name: 'site_delete', args: { site_id: site.id } },
    { name: 'canvas_add_card', args: { title: 'Boxes' } },
    { name: 'save_playbook', args: { title: 'Tidy the quay', task: 'Tidy', steps: ['Sweep'] } },
  ]
  bench.model.reply({ tools }, 'Tidied.')
  await ann.ask((await ann.get('/api/state')).chats[0].id, 'Tidy up')
  await see(page, 'No sites yet')
  await page.waitForSelector(named('Canvas card Boxes'))
  await page.waitForSelector(named('Edit Tidy the quay'))
  await page.locator('::-p-text(Playbook Library)').click()
  await press(page, 'Close canvas board')

  const folder = await freshFolder()
  const files = ['tides.md', 'boats.txt'].map((name) => join(folder, name))
  for (const file of files) await writeFile(file, 'High water is at noon.')
  await page.locator('::-p-text(Libraries)').click()
  await page.locator(named('Library name')).fill('Harbour')
  await (await page.$('.knowledge-panel input[type=file]'))!.uploadFile(...files)
  await see(page, 'boats.txt')
  await pressText(page, 'Add files')
  await shows(page, '2 files · 2 passages')

  const exported = await savedFile(page, async () => {
    await press(page, 'Open command palette (Ctrl K)')
    await see(page, 'Open Settings: Language')
    expect(await page.$('::-p-text(Open Settings: Quick Ask)')).toBeNull()
    await page.locator('[role=option] ::-p-text(Export chat)').click()
  })
  expect(exported.text).toContain('Both are done.')
  expect(front.refused).toEqual([])
})

test("what is made for a member comes through the browser, not into the host's folders", async () => {
  await using bench = await start()
  const front = await withFrontEnd(bench)
  const [page, ann] = await Promise.all([front.page(ANN), front.enter(ANN)])
  bench.app.webTenants!.get('acme')!.approvals.grantAll(ANN.user)
  const spec = { sheets: [{ name: 'A', rows: [['Tides']] }] }
  bench.model.reply(
    { tools: [{ name: 'make_document', args: { kind: 'xlsx', title: 'Plan', spec } }] },
    'Made.',
  )
  await say(page, 'Make a plan')
  const actions = await page.waitForSelector('.documents-card > .actions')
  expect(await actions!.evaluate(({ textContent }) => textContent)).toBe('DownloadHistory')

  const { id } = await ann.upload('rfp.txt', 'Pave it.')
  bench.model.reply(JSON.stringify([{ text: 'Pave the quay' }]))
  const args = { name: 'Quay', goal: 'Win.', attachment_ids: [id] }
  await ann.post('/api/tools/run', { name: 'bid_pack', args })
  const matrix = await savedFile(page, () => press(page, 'Download compliance matrix for Quay'))
  expect(matrix).toMatchObject({
    name: 'compliance-matrix.csv',
    text: expect.stringContaining('Pave the quay'),
  })
})

/** Ann's window, in which she has said something. */
async function afterSaying(text: string) {
  const bench = await start()
  const front = await withFrontEnd(bench)
  const page = await front.page(ANN)
  await say(page, text)
  await see(page, `You said: ${text}`)
  return { bench, front, page }
}

test('who is signed out learns it and loses no word, and leaves nothing to whoever signs in next', async () => {
  const { bench, front, page } = await afterSaying('Hello')
  const { events, store } = bench.app.webTenants!.get('acme')!

  // Many front ends send every request to their sign-in page, which a browser takes for the reply.
  const signIn: FrontEnd['instead'][string] = [302, null, { Location: '/auth/login' }]
  front.instead = { '/api/events': signIn, [`/api/chats/${store.listChats()[0].id}/send`]: signIn }
  for (const stream of events.clients.keys()) stream.destroy()
  await see(page, 'Signed out.')
  await page.setViewport({ width: 390, height: 780 })
  await see(page, 'Sign in again')
  await say(page, 'Are you there?')
  await see(page, 'You are signed out.')
  expect(await draftIn(page)).toBe('Are you there?')

  await front.signIn(await page.browserContext().newPage(), BOB)
  front.instead = {}
  await gone(page, '::-p-text(You said: Hello)')
  await page.waitForSelector('#composer')
  expect(await draftIn(page)).toBe('')
})

test('when somebody else signs in in the same browser, no open window goes on in their name', async () => {
  const { front, page } = await afterSaying('About my raise')
  await page.focus('#composer')
  await page.keyboard.type('Dear boss')

  await front.signIn(await page.browserContext().newPage(), BOB)
  await gone(page, '::-p-text(About my raise)')
  await page.waitForSelector('#composer')
  expect(await draftIn(page)).toBe('')
})

test('an open window becomes that of the new role', async () => {
  const { page } = await afterSaying('About our keys')
  const elsewhere = { ...ANN, org: 'other' }
  const session = Buffer.from(JSON.stringify(elsewhere)).toString('base64url')
  await page.evaluate((session) => fetch(`/auth/login?session=${session}`), session)
  await gone(page, '::-p-text(About our keys)')
  await page.waitForSelector('#composer')
})

test('a member finds back after a dead line and a restart, and their drafts are nobody else’s', async () => {
  await using bench = await start()
  const front = await withFrontEnd(bench)
  const page = await front.page(ANN)

  // The stream stays open and says nothing more, as on a phone that slept.
  bench.app.webTenants!.get('acme')!.events.clients.clear()
  await say(page, 'Hello')
  await page.evaluate(() => {
    const later = Date.now() + 60_000
    Date.now = () => later
  })
  await see(page, 'You said: Hello')

  await page.setOfflineMode(true)
  await setNetwork(page, false)
  await see(page, 'Offline · What you write stays here.')
  await say(page, 'Later')
  await see(page, 'You are offline.')
  expect(await draftIn(page)).toBe('Later')
  await page.locator('.presence-button').click()
  // A network is announced a moment before it carries anything: whatever is loaded again by then fails once more.
  await setNetwork(page, true)
  await gone(page, '::-p-text(Offline ·)')
  await page.waitForRequest(looksForProgram)
  await page.setOfflineMode(false)
  await see(page, 'Running agents')
  await page.keyboard.press('Escape')

  await pressText(page, 'Private')
  await say(page, 'Between us')
  await see(page, 'You said: Between us')
  await bench.restart()
  await see(page, 'The private chat has ended.')
  await gone(page, '::-p-text(You said: Hello)')

  await page.focus('#composer')
  await page.keyboard.type('A present for Bob')
  await front.signIn(page, BOB)
  expect(await draftIn(page)).toBe('')
  await front.signIn(page, ANN)
  await pressText(page, 'New chat')
  await vi.waitUntil(async () => (await draftIn(page)) === 'A present for Bob')

  // A private chat ends with its page: nobody would find it again.
  const { privateChats } = bench.app.webTenants!.get('acme')!.store
  await pressText(page, 'Private')
  await vi.waitUntil(() => privateChats.size === 1)
  await page.waitForSelector('::-p-text(Save to history)')
  await page.reload()
  await vi.waitUntil(() => privateChats.size === 0)
})

test('what a member switches at the message box is no choice of their colleagues', async () => {
  await using bench = await start()
  const front = await withFrontEnd(bench)
  const page = await front.page(ANN)
  await press(page, 'Verify answers')
  await page.locator('[aria-label^="Open command palette"]').click()
  await page.waitForSelector('[role=dialog] input:focus')
  await page.keyboard.type('toggle tools\n')
  await see(page, 'Tools off')
  await page.reload()
  await see(page, 'Tools off')
  await page.waitForSelector(`${named('Verify answers')}:checked`)
  // The settings show, and change, the same choice.
  await openTab(page, 'Personalize')
  for (const choice of ['on', 'off']) {
    await press(page, 'Tools on by default')
    await page.waitForSelector(`.composer-tool::-p-text(Tools ${choice})`)
  }
  expect(bench.app.webTenants!.get('acme')!.store.settings).toMatchObject({
    verifyDefault: false,
    toolsEnabled: true,
  })
  await front.signIn(page, BOB)
  await see(page, 'Tools on')
})
