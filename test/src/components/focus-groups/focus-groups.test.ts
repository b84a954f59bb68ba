import { expect, test } from 'vitest'
import { begin, ended, focusBench, voting } from '../../../core/focus-groups/script.ts'
import { use } from '../../../core/research/script.ts'
import { obstacles } from '../../inspect.ts'
import { gone, named, openWindow, pressText, see } from '../../window.ts'

const BOX = named('Vote on findings')

test('a vote that opened before the page is cast by keyboard; the box also goes with "Keep all", a stop and the deadline', async () => {
  const { bench } = await focusBench()
  const kept = async (id: string) => (await ended(bench, id)).cp.vote!.keep
  const first = await begin(bench)
  await voting(bench, first)
  const page = await openWindow(bench)
  await see(page, 'severity 4 · Order form')
  // The panel may be closed.
  const count = `${named('Hide agents')} ::-p-text(1 waiting)`
  await page.waitForSelector(count)
  expect(await obstacles(page)).toEqual([])
  await page.focus(`${BOX} input`)
  for (const key of ['Tab', 'Space', 'Tab', 'Tab', 'Enter'] as const) await page.keyboard.press(key)
  expect(await kept(first)).toEqual(['f1', 'f3'])
  await gone(page, BOX)

  const second = await begin(bench)
  await page.locator(`${BOX} input`).click()
  await pressText(page, 'Keep all')
  expect(await kept(second)).toEqual(['f1', 'f2', 'f3'])
  await gone(page, BOX)

  await begin(bench)
  await page.waitForSelector(BOX)
  await use(bench, 'focus_group_stop')
  await gone(page, BOX)

  const { expiresAt } = await voting(bench, await begin(bench))
  await page.waitForSelector(BOX)
  await page.evaluate((late) => void Object.assign(Date, { now: () => late }), expiresAt)
  await gone(page, BOX)
  await gone(page, count)
})
