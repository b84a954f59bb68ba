import { expect, test } from 'vitest'
import {
  allow,
  ended,
  never,
  planned,
  questionOf,
  refuse,
  researchBench,
} from '../../../core/research/script.ts'
import { savedFile } from '../../downloads.ts'
import { obstacles } from '../../inspect.ts'
import { gone, named, openWindow, press, pressText, see } from '../../window.ts'

test('a question is planned, edited, approved, read, expanded, exported, refreshed and removed', async () => {
  const { bench, site, play, asked } = await researchBench()
  const page = await openWindow(bench)
  const { handle } = bench.app
  bench.app.handle = async (req, res, address, who) => {
    if (address.pathname !== '/api/research') return handle(req, res, address, who)
    res.writeHead(500, { 'content-type': 'application/json' }).end('{"error":"The disk is gone."}')
  }
  await press(page, 'Show research library')
  await page.waitForSelector('.research [role=alert]::-p-text(The disk is gone.)')
  expect(await page.$('::-p-text(No reports yet)')).toBeNull()
  bench.app.handle = handle
  await press(page, 'Close research')
  await press(page, 'Show research library')
  await see(page, 'No reports yet')
  await page.locator(named('Research question')).fill(' Heat pump? ')
  await press(page, 'Start deep research')
  await press(page, 'Open report Heat pump?')
  await page.locator(named('Plan questions')).fill('Old radiators?\nThe cost?\nThe noise?')
  await press(page, 'Back to library')
  await press(page, 'Open report Heat pump?')
  await page.waitForSelector(named('Plan questions'))
  expect(await obstacles(page)).toEqual([])
  await pressText(page, 'Approve plan')
  await see(page, 'done · version 1 · 3 sources · 2 verified claims')
  expect(new Set(asked('researcher').map(questionOf))).toEqual(
    new Set(['Old radiators?', 'The cost?', 'The noise?']),
  )

  await page.locator('[aria-label^="Source 2:"]').click()
  await page.waitForSelector(`${named('Source 2')} a[href="${site.origin}/cost"]`)
  await see(page, '“An air-to-water heat pump costs')
  expect(await obstacles(page)).toEqual([])
  await page.keyboard.press('Escape')
  await gone(page, named('Source 2'))
  await page.waitForSelector('[aria-label^="Source 2:"]:focus')

  await pressText(page, 'Expand this section')
  await see(page, 'Section expanded')
  await see(page, 'so mild water is enough')
  const [{ cp }] = bench.app.research.list()
  expect(await savedFile(page, () => press(page, 'Export Markdown'))).toEqual({
    name: 'report.md',
    text: cp.report,
  })

  await press(page, 'Refresh report')
  await see(page, 'added none; removed none.')
  play({ researcher: refuse })
  await press(page, 'Refresh report')
  await see(page, 'The report is as it was.')
  await see(page, 'failed · version 2 · 3 sources')

  await press(page, 'Back to library')
  await press(page, 'Remove Heat pump?')
  await see(page, 'No reports yet')
  await pressText(page, 'Undo')
  await press(page, 'Open report Heat pump?')
  await see(page, 'failed · version 2 · 3 sources')
})

test('a research that has failed stays in the library with its reason, and goes on from there', async () => {
  const { bench, play } = await researchBench()
  play({ researcher: refuse, writer: refuse })
  await allow(bench, await planned(bench))
  await ended(bench, bench.app.research.list()[0].id)
  await bench.restart()
  const page = await openWindow(bench)
  await press(page, 'Show research library')
  await see(page, 'No sources were found: ')
  play()
  await press(page, 'Continue Heat pump')
  await see(page, '3 sources · 2 verified claims')
  await press(page, 'Remove Heat pump')
  await see(page, 'No reports yet')
})

test('Cancel ends a plan, and an emptied plan is approved as it was made', async () => {
  const { bench, play, asked } = await researchBench()
  play({ researcher: never })
  await Promise.all([planned(bench, 'One'), planned(bench, 'Two')])
  const page = await openWindow(bench)
  await press(page, 'Show research library')
  await press(page, 'Open report One')
  await page.locator(`${named('Research plan approval')} button::-p-text(Cancel)`).click()
  await see(page, 'Cancelled')
  await see(page, 'stopped · version 1')
  expect(asked('researcher')).toEqual([])

  await press(page, 'Back to library')
  await press(page, 'Open report Two')
  await page.locator(named('Plan questions')).fill(' ')
  await pressText(page, 'Approve plan')
  await expect.poll(() => asked('researcher')).toHaveLength(4)
})
