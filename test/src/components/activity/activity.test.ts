import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { fakeTool } from '../../../core/loop/fake-tool.ts'
import { start } from '../../../start.ts'
import { clickAnswer, openWindow, pressNamed, say } from '../../window.ts'

/** Waits until the newest run of steps reads like this, which is a text or a pattern. */
const reads = (page: Page, words: string) =>
  page.waitForFunction(
    (words) =>
      new RegExp(words).test([...document.querySelectorAll('.activity-line > p')].at(-1)?.textContent ?? ''),
    {},
    words,
  )

const textOf = (page: Page, selector: string) =>
  page.$$eval(selector, (elements) => elements.at(-1)?.textContent)

test('a step asks inside its reply; only what was done counts as done', async () => {
  await using bench = await start()
  const path = join(bench.dir, 'notes.txt')
  const save = { tools: [{ name: 'write_file', args: { path, content: 'Buy bread' } }] }
  const page = await openWindow(bench)

  bench.model.reply(save, 'As you wish.')
  await say(page, 'Note: buy bread')
  await reads(page, 'Needs your OK: saving notes.txt')
  await clickAnswer(page, '.activity ::-p-aria([name="Deny"])')
  await reads(page, '1 step skipped')
  await expect(readFile(path)).rejects.toThrow()
  expect(await textOf(page, '.activity-line')).not.toContain('Changed')
  await pressNamed(page, 'Show steps (1)')
  expect(await textOf(page, '.activity li')).toContain('Skipped saving notes.txt (you said no)')
  await page.waitForSelector('::-p-aria([name="Recovery: You said no to this step"])')

  // Another window has answered: the buttons go here, too.
  bench.model.reply(save, 'Noted.')
  await say(page, 'Do it')
  await reads(page, 'Needs your OK')
  const { id } = bench.app.approvals.list().at(-1)!
  await bench.post(`/api/approvals/${id}`, { decision: 'allow' })
  await reads(page, 'Changed 1 file')
  expect(await readFile(path, 'utf8')).toBe('Buy bread')
  expect(await page.$$('.activity ::-p-aria([name="Allow"])')).toHaveLength(0)
})

test('a key that is held answers one step, and the next one is heard before its answers', async () => {
  await using bench = await start()
  const save = (name: string) => ({
    name: 'write_file',
    args: { path: join(bench.dir, name), content: 'Eggs' },
  })
  const page = await openWindow(bench)
  bench.model.reply({ tools: [save('one.txt'), save('two.txt')] }, 'Noted.')
  await say(page, 'Note: buy eggs')
  await reads(page, 'Needs your OK: saving one.txt')
  await page.focus('.activity .actions button')
  // Without letting go, it repeats.
  await page.keyboard.down('Enter')
  await page.waitForSelector('[role=group][aria-label*="saving two.txt"]:focus')
  for (let times = 0; times < 5; times++) await page.keyboard.down('Enter')
  await page.focus('.activity .actions button')
  for (let times = 0; times < 5; times++) await page.keyboard.down('Enter')
  await page.keyboard.up('Enter')
  await reads(page, 'Needs your OK: saving two.txt')
  await page.keyboard.press('Enter')
  await reads(page, 'Changed 2 files')
})

test('thoughts fold, a running step says how long it has taken', async () => {
  const held = Promise.withResolvers<void>()
  const thought = Promise.withResolvers<void>()
  const slow = fakeTool('web_search', {
    async run(_args, { progress }) {
      progress('page 2')
      await held.promise
      return 'Found it'
    },
  })
  await using bench = await start({ tools: [slow] })
  const page = await openWindow(bench)
  bench.model.reply(
    { reasoning: 'Where do tides come from?', tools: [{ name: 'web_search', args: { query: 'tides' } }] },
    { reasoning: ['The moon', thought.promise, ' it is.'], text: 'The moon.' },
  )
  await say(page, 'Tides?')
  await reads(page, 'Searching the web for “tides”… page 2 [1-9]\\d*s')
  held.resolve()
  await reads(page, 'Thinking…')
  thought.resolve()
  await reads(page, 'Searched the web')
  expect(await textOf(page, '.activity')).not.toContain('moon')
  await pressNamed(page, 'Show steps (1)')
  expect(await textOf(page, '.activity ul')).toContain('Where do tides come from?')
  await pressNamed(page, 'Show details for: Searched the web for “tides”')
  expect(await textOf(page, '.activity-step-details')).toMatch(/"query": "tides"[\s\S]*Found it/)
})

test('a failed step explains itself, runs again once per press, and stays dismissed', async () => {
  let runs = 0
  const flaky = fakeTool('read_tides', {
    async run() {
      if (++runs < 3) throw new Error('The service timed out, password: sun was sent\nat line 7 token=abc')
      return 'High at noon'
    },
  })
  await using bench = await start({ tools: [flaky] })
  const page = await openWindow(bench)
  const asks = { tools: [{ name: 'read_tides', id: 'call_0' }] }
  bench.model.reply(asks, 'Sorry.')
  await say(page, 'Tides?')
  await reads(page, "1 step didn't work")
  await pressNamed(page, 'Show steps (1)')
  expect(await textOf(page, '.activity li')).toContain(
    "Using read tides didn't work — The service timed out, password: [redacted] was sent details",
  )
  const outcome = (text: string) => page.waitForSelector(`.activity-recovery ::-p-text(${text})`)
  await pressNamed(page, 'Retry this step')
  await outcome('The service timed out')
  await pressNamed(page, 'Retry this step')
  await outcome('High at noon')
  expect(runs).toBe(3)

  await pressNamed(page, 'Dismiss')
  await page.reload()
  await pressNamed(page, 'Show steps (1)')
  await page.waitForSelector('.activity li')
  expect(await page.$('.activity-recovery')).toBeNull()

  // A later failure shows, although its server gave the call the same id.
  runs = 0
  bench.model.reply(asks, 'Sorry again.')
  await say(page, 'And tomorrow?')
  await pressNamed(page, 'Show steps (1)')
  await page.waitForSelector('.activity-recovery')
})

test('a busy model: when it is asked again, and after the last attempt when the person may', async () => {
  await using bench = await start()
  const page = await openWindow(bench)
  bench.model.reply({ status: 429, retryAfter: 60 })
  await say(page, 'Hello?')
  await page.waitForSelector('.chat-messages ::-p-text(Rate limited. Retrying in)')
  await pressNamed(page, 'Stop')
  await page.waitForSelector('.chat-messages ::-p-text(Stopped.)')

  bench.app.models.retryDelay = () => 0
  bench.model.answer = { status: 429 }
  await say(page, 'And now?')
  await page.waitForSelector('.activity-recovery ::-p-text(Worth trying again in)')
  expect(await textOf(page, '.activity-recovery')).toMatch(/^Rate limited Worth trying again in [5-9]\ds/)
})

test('another model takes over a failed answer', async () => {
  await using bench = await start()
  const page = await openWindow(bench)
  bench.model.answer = ({ body }) =>
    body.model === 'fake/small-free'
      ? 'Here I am.'
      : { status: 400, message: 'This model has gone on holiday' }
  await say(page, 'Hello?')
  await page.waitForSelector('.activity-recovery ::-p-text(has gone on holiday)')
  await page.locator('.activity-recovery ::-p-text(Try a different model)').click()
  await page.locator('.popover ::-p-text(Small Free)').click()
  await page.waitForSelector('.chat-messages ::-p-text(Here I am.)')
})
