import { expect, test } from 'vitest'
import { chatModes, withStarter } from '../../../../common/chats/modes.ts'
import { start } from '../../../start.ts'
import { obstacles } from '../../inspect.ts'
import { draftIn, gone, named, openWindow, press } from '../../window.ts'

test.each([
  ['', 'Fan out: '],
  ['start a SWARM:   read these ', 'Fan out: read these'],
  ['Verify: Tutor: fractions', 'Fan out: Tutor: fractions'],
  [' Tutor: fractions', 'Fan out: Tutor: fractions'],
])('a mode takes the place of one starter at the very start: "%s"', (text, result) => {
  expect(withStarter(text, 'Fan out: ', chatModes)).toBe(result)
})

test('a mode is chosen in its panel or the palette, and a kind of file in its menu', async () => {
  await using bench = await start()
  const page = await openWindow(bench)
  await page.keyboard.type('Start a swarm: drives')
  await press(page, 'Modes')
  await press(page, 'Verify answers by default')
  await expect.poll(() => bench.app.store.settings.verifyDefault).toBe(true)

  // The longest tip must not move the name away from the pointer.
  const mode = (await page.waitForSelector('.modes-names ::-p-text(Tournament mode)'))!
  const place = await mode.boundingBox()
  await mode.hover()
  await page.waitForSelector('.modes-tip [role=status]::-p-text(8 agents)')
  expect(await mode.boundingBox()).toEqual(place)
  expect(await obstacles(page)).toEqual([])
  await mode.click()
  await gone(page, named('Chat modes'))
  await page.waitForSelector('#composer:focus')
  expect(await draftIn(page)).toBe('Run a tournament: drives')

  await page.locator('[aria-label^="Open command palette"]').click()
  await page.waitForSelector('[role=dialog] input:focus')
  await page.keyboard.type('bid pack\n')
  await expect.poll(() => draftIn(page)).toBe('Bid pack: drives')

  await page.locator('#composer').fill('make an excel spreadsheet: costs')
  await press(page, 'Make a file')
  await press(page, 'Make a Word document')
  await page.waitForSelector('#composer:focus')
  expect(await draftIn(page)).toBe('Make a Word document: costs')
})
