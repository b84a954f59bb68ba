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

test('no control of the top bar or of the message box is pushed out of sight', async () => {
  await using bench = await start()
  const page = await openChat(bench, await bench.post('/api/chats'))
  await press(page, 'Show schedule')
  await page.waitForSelector(named('Hide schedule'))
  expect(await outOfSight(page, '.composer')).toEqual([])

  for (const width of [900, 768, 480, 320]) {
    await page.setViewport({ width, height: 600 })
    await expect.poll(() => outOfSight(page, '.frame-titlebar'), { message: `${width} px` }).toEqual([])
  }
  await press(page, 'More')
  await press(page, 'Hide schedule')
  await gone(page, '.frame-panel')
  await gone(page, named('Tools and panels'))
})
