import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { documentSizeText, shownCell } from '../../../../src/components/documents/words.ts'
import { type Bench, start } from '../../../start.ts'
import { obstacles } from '../../inspect.ts'
import { named, openChat, openWindow, press, pressText, say, see } from '../../window.ts'

const ALLOWED = { alwaysAllow: ['make_document', 'edit_file'] }
const BUDGET = {
  kind: 'xlsx',
  title: 'Budget',
  spec: {
    sheets: [
      { name: 'Sales', rows: Array.from({ length: 60 }, (_, i) => [`Item ${i + 1}`, `=A${i + 1}*2`]) },
    ],
  },
}

function willMake({ model }: Bench, ...documents: object[]) {
  model.reply(
    { tools: documents.map((args) => ({ name: 'make_document', args: { ...args } })) },
    'Here it is.',
  )
}

const boxes = (page: Page) => page.$$eval('textarea', (all) => all.map(({ value }) => value))

test('a workbook stands in the chat as a card that starts edits, saves and restores', async () => {
  await using bench = await start({ settings: ALLOWED })
  bench.app.downloadsDir = join(bench.dir, 'Downloads')
  const page = await openChat(bench, await bench.post('/api/chats'))
  willMake(bench, BUDGET)
  await say(page, 'A budget, please')
  await see(page, 'First 50 rows shown.')
  expect(await page.$$eval('.documents-card tr', (rows) => rows.length)).toBe(50)
  // The answer stays the last one, although the card stands behind it.
  await page.waitForSelector(`article[aria-posinset="2"] ${named('Regenerate reply')}`)
  const link = await page.$eval('.documents-card a', ({ href, download }) => ({ href, download }))
  expect(link.download).toBe('Budget.xlsx')
  expect((await fetch(link.href)).status).toBe(200)

  await page.focus('.documents-spot')
  for (const key of ['Right', 'Down', 'Down', 'Down'] as const) await page.keyboard.press(`Arrow${key}`)
  await page.keyboard.press('Enter')
  await see(page, 'Composer filled.')
  await page.keyboard.type('halve it')
  await page.keyboard.press('Enter')
  await see(page, 'You said: Edit Sales!B4 in Budget: halve it')

  await pressText(page, 'Save to Downloads')
  await see(page, 'Saved to ')
  await page.locator('.documents-card button::-p-text(History)').click()
  await press(page, 'Restore v1')
  await see(page, 'restored from v1')
  expect(await obstacles(page)).toEqual([])
})

test('a click names the paragraph or slide in the box of its own pane', async () => {
  await using bench = await start({ settings: ALLOWED })
  const chatIds = [(await bench.post('/api/chats')).id, (await bench.post('/api/chats')).id]
  const sections = [{ paragraphs: ['Dear Ann'] }, { heading: 'Costs', paragraphs: ['Rent', 'Food'] }]
  willMake(
    bench,
    { kind: 'docx', title: 'Letter', spec: { sections } },
    { kind: 'pptx', title: 'Talk', spec: { slides: [{ title: 'Aim', bullets: ['Revenue', 'Growth'] }] } },
  )
  await bench.ask(chatIds[1], 'Two files')
  await bench.put('/api/settings', { split: { chatIds, ratio: 0.5, focused: 0 } })
  const page = await openWindow(bench)
  for (const text of ['Dear Ann', 'Costs', 'Food', 'Growth'])
    await page.locator(`.documents-spot::-p-text(${text})`).click()
  expect(await boxes(page)).toEqual([
    '',
    'Edit paragraph 0 in Letter: Edit heading "Costs" in Letter: ' +
      'Edit paragraph 1 under "Costs" (index 3) in Letter: Edit slide 1 in Talk: ',
  ])
})

test('the text of a Word file stands on its card as on paper, and a click on a table names its place', async () => {
  await using bench = await start({ settings: ALLOWED })
  const table = ['| | |', '|---|---|', '| Rent | **500 €** |']
  const diagram = '```mermaid\nflowchart TD\n  Rent --> Bank\n```'
  const texts = ['See [the plan](https://a.example).', 'Ann Ray\n1 Mill Lane']
  const clauses = '1. Rent\n2. Keys\n4. Pets'
  const paragraphs = ['### Costs', ...table, ...texts, diagram, clauses]
  willMake(bench, { kind: 'docx', title: 'Letter', spec: { sections: [{ paragraphs }] } })
  const chat = await bench.post('/api/chats')
  await bench.ask(chat.id, 'A letter')
  const page = await openChat(bench, chat)
  await page.waitForSelector('.documents-spot td')
  await page.waitForSelector('.documents-spot img[alt="Diagram"]')
  // Unlike `textContent` it has the lines that are seen.
  const shown = await page.evaluate(
    `[...document.querySelectorAll('.documents-spot')].map((spot) => spot.innerText.trim())`,
  )
  const costs = expect.stringMatching(/^Rent\s*500 €$/)
  expect(shown).toEqual(['Costs', costs, 'See the plan.', 'Ann Ray\n1 Mill Lane', '', 'Rent\nKeys\nPets'])
  expect(await page.$$eval('.documents-spot li', (items) => items.map(({ value }) => value))).toEqual([
    0, 0, 4,
  ])
  await page.locator('.documents-spot td').click()
  await see(page, 'Composer filled.')
  expect(await boxes(page)).toEqual(['Edit paragraph 1 in Letter: '])
})

test('of a file on this PC a title stands in bold, no sender of a letter, and cells below each other', async () => {
  await using bench = await start({ settings: ALLOWED })
  const letter = { sections: [{ paragraphs: ['Ann Ray\n1 Mill Lane', 'Dear Ms Schmidt,'] }] }
  const days = '| Day | Degrees |\n|---|---|\n| Wednesday afternoon | 31 |'
  const report = { sections: [{ paragraphs: ['It was warm.', days] }] }
  willMake(
    bench,
    { kind: 'docx', title: 'Letter', spec: letter, path: join(bench.dir, 'letter.docx') },
    { kind: 'docx', title: 'Report', spec: report, path: join(bench.dir, 'report.docx') },
  )
  const chat = await bench.post('/api/chats')
  await bench.ask(chat.id, 'A letter and a report')
  const page = await openChat(bench, chat)
  await see(page, 'It was warm.')
  expect(await page.$$eval('.documents-heading', (all) => all.map((spot) => spot.textContent))).toEqual([
    'Report',
  ])
  const places = await page.$$eval('.documents-row > :last-child', (all) =>
    all.map((cell) => [cell.textContent, cell.getBoundingClientRect().left]),
  )
  expect(places).toEqual([
    ['Degrees', expect.any(Number)],
    ['31', places[0][1]],
  ])
})

test.each([
  [{ v: 85, numFmt: '#,##0.00 "€"' }, '85.00 €'],
  [{ v: 1250, numFmt: '"$"#,##0.00' }, '$1,250.00'],
  [{ v: 0.19, numFmt: '0%' }, '19%'],
  [{ v: 46422, fmt: 'date', numFmt: 'dd.mm.yyyy' } as const, '04.02.2027'],
  [{ v: 46422, fmt: 'date', numFmt: 'm/d/yyyy' } as const, '2/4/2027'],
  [{ v: 46422, fmt: 'date' } as const, '2027-02-04'],
  [{ v: 0, f: '=A1', numFmt: '0%' }, '=A1'],
  [{ v: 0.0625, numFmt: '[hh]:mm' }, '01:30'],
  [{ v: 2027 }, '2027'],
])('the cell %j reads %s on the card', (cell, text) => expect(shownCell(cell)).toBe(text))

test('sizes read as people say them', () => {
  expect([0, 1024, 2560, 3_145_728].map(documentSizeText)).toEqual(['0 B', '1024 B', '2.5 KB', '3.0 MB'])
})
