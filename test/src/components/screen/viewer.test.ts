import { readdir } from 'node:fs/promises'
import type { Page } from 'puppeteer-core'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { shot } from '../../../core/screen/shots.ts'
import { type Bench, start } from '../../../start.ts'
import { obstacles } from '../../inspect.ts'
import { clickAnswer, gone, named, openWindow, press, pressText, say, see } from '../../window.ts'

const LAYER = named('Annotation canvas')
const VIEWER = named('Screen viewer')

async function startWithScreens(alwaysAllow = ['screenshot_screen']): Promise<Bench> {
  const bench = await start({ settings: { alwaysAllow } })
  bench.bridge.captureScreen = () => Promise.all([shot('white'), shot('blue', 800)])
  return bench
}

/** Between two places of the picture, given as fractions of it. */
async function drag(page: Page, tool: string, from: number[], to: number[]): Promise<void> {
  await page.locator(`[role=radiogroup] ::-p-text(${tool})`).click()
  await page.waitForFunction(
    () => document.querySelector<HTMLImageElement>('.screen-sheet img')?.naturalWidth,
  )
  await page.locator(LAYER).hover()
  const { x, y, width, height } = (await (await page.$(LAYER))!.boundingBox())!
  const moveTo = ([across, down]: number[]) =>
    page.mouse.move(x + across * width, y + down * height, { steps: 3 })
  await moveTo(from)
  await page.mouse.down()
  await moveTo(to)
  await page.mouse.up()
}

/** Gives the question's parts as the model got them. */
async function ask(page: Page, bench: Bench, question: string) {
  await page.type('.screen-ask input', `${question}\n`)
  await gone(page, VIEWER)
  const asked = () =>
    bench.model.calls
      .map(({ body }) => body.messages.at(-1))
      .find((last) => JSON.stringify(last).includes(question))
  await expect.poll(asked).toBeDefined()
  const [{ image_url }, ...texts] = asked().content
  const picture = await sharp(Buffer.from(image_url.url.split(',')[1], 'base64'))
    .raw()
    .toBuffer()
  const isRed = (x: number, y: number) => picture[3 * (y * 800 + x)] - picture[3 * (y * 800 + x) + 2] > 80
  return { isRed, text: texts.map(({ text }: { text: string }) => text).join('') }
}

test('marks drawn by mouse, at any zoom, reach the model in the picture and in numbers', async () => {
  await using bench = await startWithScreens([])
  const page = await openWindow(bench)
  await press(page, 'Capture screen')
  await clickAnswer(page, '.overlays button::-p-text(Allow)')
  await drag(page, 'Draw', [0.1, 0.1], [0.9, 0.9])
  await pressText(page, 'Screen 2')
  await drag(page, 'None', [0.1, 0.1], [0.9, 0.9])
  await drag(page, 'Rectangle', [0.3, 0.3], [0.3, 0.9])
  await drag(page, 'Rectangle', [0.5, 0.5], [0.1, 0.2])
  await page.focus(named('Zoom'))
  await page.keyboard.press('Home')
  await drag(page, 'Circle', [0.6, 0.2], [0.9, 0.8])

  bench.model.reply({ status: 400, message: 'Not today' })
  await pressText(page, 'Describe screen')
  await see(page, 'Not today')
  bench.model.reply(JSON.stringify({ summary: 'A blue desk.', items: [{ label: 'Send', x: 250, y: 750 }] }))
  await pressText(page, 'Describe screen')
  await press(page, 'Marker 1: Send')
  await pressText(page, 'Find controls')
  expect(await obstacles(page)).toEqual([])

  const { text, isRed } = await ask(page, bench, 'What is in the box?')
  expect(text).toContain(
    "[page 1, pin 0.25,0.75,0.25,0.75: 'Send'] [page 1, box 0.1,0.2,0.5,0.5] [page 1, select 0.6,0.2,0.9,0.8]\n",
  )
  const [boxEdge, circleTop, pinRing, firstScreensLine] = [
    isRed(80, 140),
    isRed(600, 80),
    isRed(186, 300),
    isRed(720, 360),
  ]
  expect({ boxEdge, circleTop, pinRing, firstScreensLine }).toEqual({
    boxEdge: true,
    circleTop: true,
    pinRing: true,
    firstScreensLine: false,
  })
  expect(bench.model.calls).toHaveLength(3)

  await see(page, '3 marks')
  const waiting = await page.$$eval('.composer-pending-files [title]:not(button)', (all) =>
    all.map((one) => one.textContent),
  )
  expect(waiting).toEqual([expect.stringMatching(/-screen1\.jpg$/)])
})

test('in a private chat neither the capture nor the marked copy nor its marks touch the disk', async () => {
  await using bench = await startWithScreens()
  const page = await openWindow(bench)
  await press(page, 'Private chat')
  await page.waitForSelector('.composer-private')
  await press(page, 'Capture screen')
  await press(page, 'Close screen viewer')
  await page.locator('[aria-label^="Annotate screenshot-"]').click()
  await drag(page, 'Draw', [0.2, 0.2], [0.4, 0.6])
  expect((await ask(page, bench, 'And this line?')).text).toContain('[page 1, pen 0.2,0.2,0.4,0.6]')
  expect(await readdir(bench.app.store.filesDir)).toEqual([])
})

test("a step's screenshot is asked about as it is", async () => {
  await using bench = await startWithScreens()
  const page = await openWindow(bench)
  bench.model.reply({ tools: [{ name: 'screenshot_screen' }] }, 'Two screens.')
  await say(page, 'Look')
  await see(page, 'Two screens.')
  await pressText(page, 'Show steps')
  await pressText(page, 'details')
  await press(page, 'Ask about this screenshot')
  await page.waitForSelector(VIEWER)
  const stored = await readdir(bench.app.store.filesDir)
  expect((await ask(page, bench, 'Why so white?')).text).not.toContain('Annotations')
  expect(await readdir(bench.app.store.filesDir)).toEqual(stored)
})
