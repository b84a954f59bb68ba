import { readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { shot } from '../../../core/screen/shots.ts'
import { JAPANESE_FONT, pdfFile, pdfOf, pdfStream } from '../../../fakes/office-files.ts'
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

/**
 * Drags between two places of the picture, given as fractions of it. Without a tool, with the one that is
 * chosen.
 */
async function drag(page: Page, tool: string | null, from: number[], to: number[]): Promise<void> {
  if (tool) await page.locator(`[role=radiogroup] ::-p-text(${tool})`).click()
  await page.waitForFunction(
    () => document.querySelector<HTMLImageElement>('.screen-sheet img')?.naturalWidth,
  )
  // Until the saved marks are here, nothing can be drawn.
  if (tool !== 'None') await page.waitForSelector(`${LAYER}[data-draws]`)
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
  const { content } = asked()
  const { url } = content.find((part: { image_url?: object }) => part.image_url).image_url
  const { data, info } = await sharp(Buffer.from(url.split(',')[1], 'base64'))
    .raw()
    .toBuffer({ resolveWithObject: true })
  const isRed = (x: number, y: number) => {
    const at = 3 * (y * info.width + x)
    return data[at] - data[at + 2] > 80
  }
  return { isRed, text: content.map(({ text }: { text?: string }) => text).join('') }
}

const darkestOf = async (picture: Uint8Array) => (await sharp(picture).greyscale().stats()).channels[0].min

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
  // The private chat's message box has only just come, and a click at once counts as meant for something else.
  await clickAnswer(page, '[aria-label^="Annotate screenshot-"]')
  await drag(page, null, [0.2, 0.2], [0.4, 0.6])
  expect((await ask(page, bench, 'And this line?')).text).toContain('[page 1, pen 0.2,0.2,0.4,0.6]')
  expect(await readdir(bench.app.store.filesDir)).toEqual([])
})

test('marks on a picture stay when the viewer is closed, and go with the next message', async () => {
  await using bench = await startWithScreens()
  const page = await openWindow(bench)
  await press(page, 'Capture screen')
  await drag(page, 'Rectangle', [0.1, 0.2], [0.5, 0.5])
  await pressText(page, 'Screen 2')
  await drag(page, 'Circle', [0.6, 0.2], [0.9, 0.8])
  await press(page, 'Close screen viewer')
  await page.waitForFunction(() => document.body.textContent.match(/1 mark/g)?.length === 2)

  await say(page, 'What is in the box?')
  await see(page, 'A scripted chat')
  const text = JSON.stringify(bench.model.calls[0].body.messages)
  expect(text).toContain('[page 1, box 0.1,0.2,0.5,0.5]')
  expect(text).toContain('[page 1, select 0.6,0.2,0.9,0.8]')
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

test('each page of a PDF keeps its own marks, which go to the model with the file', async () => {
  await using bench = await start()
  const page = await openWindow(bench)
  const attach = async (name: string, content: Buffer) => {
    await writeFile(join(bench.dir, name), content)
    await (await page.$('.composer input[type=file]' as 'input'))!.uploadFile(join(bench.dir, name))
    // The file's fault comes up with the button, and a click at once counts as meant for something else.
    await clickAnswer(page, named(`Annotate ${name}`))
  }
  await attach('torn.pdf', Buffer.from('%PDF-1.4 and no more'))
  await see(page, 'This page could not be drawn.')
  await press(page, 'Close screen viewer')

  await attach(
    'japanese.pdf',
    pdfOf([
      '<</Type/Catalog/Pages 2 0 R>>',
      '<</Type/Pages/Count 1/Kids[3 0 R]>>',
      '<</Type/Page/Parent 2 0 R/MediaBox[0 0 90 60]/Resources<</Font<</F1 4 0 R>>>>/Contents 5 0 R>>',
      JAPANESE_FONT,
      pdfStream('BT /F1 40 Tf 5 10 Td <82a082a2> Tj ET'),
    ]),
  )
  const drawn = (await page.waitForSelector('img[alt="Page 1"]'))!
  expect(await darkestOf(await drawn.screenshot())).toBeLessThan(99)
  await press(page, 'Close screen viewer')

  await attach('plan.pdf', pdfFile(['One', 'Two', 'Three']))
  await page.waitForSelector('img[alt="Page 1"]')
  await drag(page, null, [0.1, 0.1], [0.9, 0.4])
  await press(page, 'Next page')
  await page.waitForSelector('img[alt="Page 2"]')
  await drag(page, 'Rectangle', [0.1, 0.1], [0.5, 0.4])
  expect(await obstacles(page)).toEqual([])
  await press(page, 'Close screen viewer')
  await see(page, '2 marks')

  await press(page, 'Annotate plan.pdf')
  await page.waitForSelector('img[alt="Page 1"]')
  await press(page, 'Clear annotations')
  const { text, isRed } = await ask(page, bench, 'What is in the box?')
  expect(text).toContain('[Annotations on "plan.pdf" (1)]\n[page 2, box 0.1,0.1,0.5,0.4]\n')
  // Points of the second page, which has 1500 by 2000 pixels.
  expect([isRed(150, 420), isRed(750, 420), isRed(330, 420)]).toEqual([true, true, false])
})
