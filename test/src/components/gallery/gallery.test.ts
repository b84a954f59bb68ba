import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { madePhoto } from '../../../core/gallery/made.ts'
import { members } from '../../../core/playbooks/members.ts'
import { start } from '../../../start.ts'
import { savedFile } from '../../downloads.ts'
import { obstacles } from '../../inspect.ts'
import { gone, named, openWindow, press, pressText, say, see } from '../../window.ts'

const fill = (page: Page, label: string, text: string) =>
  page.locator(`::-p-aria([name="${label}"][role="textbox"])`).fill(text)
const boxText = (page: Page) => page.$eval('textarea#composer', (box) => box.value)

test('a prompt is made, exported, not imported twice, and filled into the box', async () => {
  await using bench = await start()
  const page = await openWindow(bench)
  await say(page, '/gallery')
  await press(page, 'New gallery item')
  await fill(page, 'Title', 'Q3 plan: draft!')
  await fill(page, 'Prompt text (use {{variables}})', 'Write to {{ name }} about {{topic}} and {{name}}')
  expect(await obstacles(page)).toEqual([])
  await page.locator('[role=dialog] [type=submit]').click()

  const { name, text } = await savedFile(page, () => press(page, 'Export Q3 plan: draft!'))
  expect(name).toBe('Q3 plan draft.brennic-gallery.json')
  for (const [content, said] of [
    ['{"item":{}}', 'title is required'],
    [text, 'That item is already in the Gallery, so it was not added twice'],
  ]) {
    await writeFile(join(bench.dir, name), content)
    await (await page.$('.gallery input[type=file]'))!.uploadFile(join(bench.dir, name))
    await see(page, said)
  }

  await press(page, 'Delete Q3 plan: draft!')
  await gone(page, named('Use Q3 plan: draft!'))
  await pressText(page, 'Undo')
  await see(page, 'Q3 plan: draft!')

  for (const title of ['Tea 1', 'Tea 2', 'Tea 3', 'Tea 4', 'Tea 5', 'Tea 6'])
    await bench.post('/api/gallery', { kind: 'prompt', title, body: { text: title } })
  await see(page, 'Show all (7)')
  await page.locator(named('Search the Gallery')).fill('tea')
  await see(page, 'Tea 1')
  await page.locator(named('Search the Gallery')).fill('plan')

  await press(page, 'Use Q3 plan: draft!')
  await fill(page, 'name', '$&')
  await fill(page, 'topic', 'fees')
  await pressText(page, 'Put in composer')
  await expect.poll(() => boxText(page)).toBe('Write to $& about fees and $&')
  await gone(page, '.gallery')
})

test('an edit keeps what it does not show; a persona starts a chat on its model, a playbook fills the box', async () => {
  await using bench = await start()
  const model = { provider: 'local', id: 'llama3' }
  const ada = await bench.post('/api/gallery', {
    kind: 'persona',
    title: 'Ada',
    body: { instructions: 'a', model },
  })
  await bench.post('/api/playbooks', { title: 'Print', steps: ['Off', 'On'], notes: 'Wait' })
  const page = await openWindow(bench)
  await press(page, 'Open Gallery')
  for (const title of ['Ada', 'Print']) {
    await press(page, `Edit ${title}`)
    await page.locator('[role=dialog] [type=submit]').click()
    await gone(page, '.dim > [role=dialog]')
  }
  expect(bench.app.gallery.list({})).toMatchObject([{ version: 2, body: { notes: 'Wait' } }, { version: 2 }])

  await press(page, 'Use Ada')
  await see(page, 'Started a chat as Ada')
  expect(bench.app.store.listChats()).toMatchObject([{ personaId: ada.id, model }])
  await press(page, 'Open Gallery')
  await press(page, 'Use Print')
  await expect.poll(() => boxText(page)).toBe('Playbook: Print\nSteps:\n1. Off\n2. On\n\n')
})

test('a photo is found, starred, tagged, deleted, brought back and attached', async () => {
  await using bench = await start()
  const { file } = await madePhoto(bench.app, 'cat.png', 'A cat in a hat')
  await madePhoto(bench.app, 'dog.png', 'A dog')
  for (const title of 'abcdefg') {
    bench.app.gallery.add({ kind: 'prompt', title, body: { text: 'Write' } }, {})
  }
  const page = await openWindow(bench)
  await press(page, 'Open Gallery')
  // A long library leaves the photos in reach.
  await page.waitForSelector('::-p-text(Show all)')
  expect(await page.$$('.gallery-card')).toHaveLength(5)
  await page.locator(named('Search gallery')).fill('a hat')
  await gone(page, named('Open dog.png'))
  await press(page, 'Add favourite')
  await page.waitForSelector(named('Remove favourite'))
  expect(await obstacles(page)).toEqual([])

  await press(page, 'Open cat.png')
  await page.waitForSelector(`${named('Back to gallery')}:focus`)
  await page.keyboard.press('Enter')
  await page.waitForSelector(`${named('Open cat.png')}:focus`)
  await page.keyboard.press('Enter')
  await fill(page, 'Tags (comma separated)', 'Keeper')
  await pressText(page, 'Save tags')
  await see(page, 'Tags saved')
  await page.evaluate(() => {
    navigator.clipboard.writeText = () => Promise.reject(new Error('Refused'))
    document.execCommand = () => false
  })
  await pressText(page, 'Copy prompt')
  await see(page, 'Could not copy.')
  expect(await obstacles(page)).toEqual([])
  await page.locator('.gallery-detail button::-p-text(Delete)').click()
  await see(page, 'No results')
  await pressText(page, 'Undo')
  await press(page, 'Open cat.png')
  expect(await bench.get(`/api/gallery/${file.id}`)).toMatchObject({ favourite: true, tags: ['keeper'] })
  await pressText(page, 'Use as attachment')
  await page.waitForSelector('.composer ::-p-text(cat.png)')
})

test('a member is offered no change of what somebody else has published', async () => {
  await using bench = await start()
  await using people = await members(bench)
  const { acme, ann, bob } = people
  await ann.post('/api/gallery', { kind: 'prompt', title: 'Hers', body: { text: 'a' }, visibility: 'org' })
  await openWindow(bench)
  acme.distDir = bench.app.distDir
  const page = await bench.page(bob.url)
  await press(page, 'Open Gallery')
  const card = await page.waitForSelector(named('Hers gallery item'))
  expect(await card!.$$eval('button', (all) => all.map((button) => button.textContent))).toEqual([
    'Use',
    'Export',
  ])
})
