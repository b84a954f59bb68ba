import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { start } from '../../../start.ts'
import { gone, named, openChat, press } from '../../window.ts'

/** The names of the controls in an element that reach beyond it. */
const outOfSight = (page: Page, selector: string) =>
  page.$eval(selector, (place) => {
    const { left, right } = place.getBoundingClientRect()
    return [...place.querySelectorAll('button, select, input')]
      .filter((control) => control.checkVisibility())
      .filter((control) => {
        const box = control.getBoundingClientRect()
        return box.left < left || box.right > right
      })
      .map((control) => control.ariaLabel ?? control.textContent)
  })

test('neither the chats nor a control of the top bar or of the message box are pushed out of sight', async () => {
  await using bench = await start()
  const page = await openChat(bench, await bench.post('/api/chats'))
  await press(page, 'Show schedule')
  await page.waitForSelector(named('Hide schedule'))
  expect(await outOfSight(page, '.composer')).toEqual([])

  await press(page, 'Hide schedule')
  await page.setViewport({ width: 900, height: 600 })
  const roomBelowFirstChat = () =>
    page.$eval('.sidebar-history', (list) => {
      const row = list.querySelector('.sidebar-rows')!
      return list.getBoundingClientRect().bottom - row.getBoundingClientRect().bottom
    })
  await expect.poll(roomBelowFirstChat).toBeGreaterThan(0)
  await press(page, 'Show schedule')

  for (const width of [900, 768, 480, 320]) {
    await page.setViewport({ width, height: 600 })
    await expect.poll(() => outOfSight(page, '.frame-titlebar'), { message: `${width} px` }).toEqual([])
  }
  await press(page, 'More')
  await press(page, 'Hide schedule')
  await gone(page, '.frame-panel')
  await gone(page, named('Tools and panels'))
})

test('an approval card is no wider than the message box, and no panel pushes Send out of the window', async () => {
  await using bench = await start()
  const page = await openChat(bench, await bench.post('/api/chats'))
  const edges = (selector: string) => page.$eval(selector, (one) => one.getBoundingClientRect().toJSON())
  await press(page, 'Show browser')
  await page.waitForSelector(named('Hide browser'))
  void bench.app.approvals.request({ tool: 'write_note', risk: 'write', args: { text: 'Eggs' } })
  await page.waitForSelector('.frame-approval')
  const overhang = async () => (await edges('.frame-approval')).right - (await edges('.composer')).right
  await expect.poll(overhang).toBeLessThan(1)

  await press(page, 'Hide browser')
  for (const name of ['Tutor', 'Modes', 'Media', 'Story']) await press(page, name)
  await page.waitForSelector('.stories-panel')
  await page.setViewport({ width: 900, height: 600 })
  expect((await edges('.composer-sending')).bottom).toBeLessThan((await edges('.chat')).bottom)
})
