import { readFileSync } from 'node:fs'
import type { Page } from 'puppeteer-core'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { codeBlock } from '../../../../common/markdown.ts'
import { type Bench, start } from '../../../start.ts'
import { savedFile } from '../../downloads.ts'
import { obstacles } from '../../inspect.ts'
import { gone, openChat, press, pressText, see } from '../../window.ts'

const barChart = (values: unknown[]) =>
  codeBlock(
    JSON.stringify({
      title: 'Boxes',
      mark: 'bar',
      data: { values },
      encoding: { x: { field: 'room' }, y: { field: 'n' } },
    }),
    'vegalite',
  )

async function answered(bench: Bench, ...blocks: string[]): Promise<Page> {
  bench.model.reply(blocks.join('\n\n'))
  const chat = await bench.post('/api/chats')
  await bench.ask(chat.id, 'Draw it')
  return openChat(bench, chat)
}

test('what models write is drawn, and no word leaves its picture or lies on another', async () => {
  await using bench = await start()
  const page = await answered(bench, readFileSync(new URL('as-models-write.md', import.meta.url), 'utf8'))
  // Only what is near the window is drawn.
  await page.setViewport({ width: 1440, height: 16_000 })
  await expect.poll(() => page.$$eval('.diagrams-picture', (all) => all.length)).toBe(26)
  const faults = await page.$$eval('.diagrams-picture > svg', (pictures) =>
    pictures.flatMap((picture) => {
      const sheet = picture.getBoundingClientRect()
      const texts = [...picture.querySelectorAll('text')].map((text) => ({
        text,
        box: text.getBoundingClientRect(),
      }))
      const level = texts.filter(({ text }) => !text.hasAttribute('transform'))
      const meet = (a: DOMRect, b: DOMRect) =>
        a !== b && a.left < b.right && b.left < a.right && Math.abs(a.top - b.top) < a.height / 2
      return [
        ...texts.filter(
          ({ box }) => box.left < sheet.left || box.right > sheet.right || box.top > sheet.bottom,
        ),
        ...level.filter(({ box }) => level.some((other) => meet(box, other.box))),
      ].map(({ text }) => text.textContent)
    }),
  )
  expect(faults).toEqual([])
})

test('a chart shows its data and source, and leaves in the colours of the moment, with its title', async () => {
  await using bench = await start()
  const page = await answered(bench, barChart([{ room: 'Hall', n: 40 }, { room: 'Loft' }]))
  const words = () => page.$$eval('.diagrams-picture text', (all) => all.map((text) => text.textContent))
  await page.waitForSelector('[aria-label="Boxes with 2 points"]')
  expect(await words()).not.toContain('Boxes')
  expect(await obstacles(page)).toEqual([])

  await pressText(page, 'View source')
  await page.waitForSelector('.diagrams-body > pre')
  await pressText(page, 'Data table')
  const cells = await page.$$eval('.diagrams-body :is(th, td)', (all) => all.map((cell) => cell.textContent))
  expect(cells).toEqual(['room', 'n', 'Hall', '40', 'Loft', ''])
  await pressText(page, 'View chart')

  await pressText(page, 'Expand')
  await page.waitForSelector('[role=dialog] .diagrams-picture')
  await page.keyboard.press('Escape')
  await gone(page, '.dim > [role=dialog]')

  await bench.put('/api/settings', { theme: 'light' })
  await page.waitForSelector('html[data-theme=light]')
  expect(await page.$eval('.diagrams-picture rect', (ground) => getComputedStyle(ground).fill)).toBe(
    'rgb(253, 254, 253)',
  )
  const { name, text } = await savedFile(page, () => press(page, 'Download SVG'))
  expect(name).toBe('chart.svg')
  expect(text).toContain('>Boxes</text>')
  // Another program, which knows nothing of the page.
  const pixel = await sharp(Buffer.from(text))
    .extract({ left: 197, top: 200, width: 1, height: 1 })
    .raw()
    .toBuffer()
  expect(pixel.toString('hex', 0, 3)).toBe('9b7ae1')
})

test('a diagram goes to the clipboard as a picture', async () => {
  await using bench = await start()
  const page = await answered(bench, codeBlock('flowchart LR\nA --> B', 'Mermaid'))
  const allow = (permissions: ('clipboard-read' | 'clipboard-sanitized-write')[]) =>
    page.browserContext().overridePermissions(bench.url, permissions)
  await allow(['clipboard-read', 'clipboard-sanitized-write'])
  await pressText(page, 'Copy PNG')
  await see(page, 'PNG copied')
  const size = await page.evaluate(async () => {
    const [item] = await navigator.clipboard.read()
    const { width, height } = await createImageBitmap(await item.getType('image/png'))
    return [width, height]
  })
  expect(size).toEqual([792, 184])

  await page.evaluate(() => {
    navigator.clipboard.write = () => Promise.reject(new Error('Refused'))
  })
  await pressText(page, 'Copy PNG')
  await see(page, 'Could not copy png')
})

test('what cannot be drawn shows its code and why; switched off, all of it is code', async () => {
  await using bench = await start()
  const page = await answered(
    bench,
    barChart(Array(201).fill({})),
    barChart([null]),
    codeBlock('graph TD', 'mermaid'),
  )
  const reasons = () =>
    page.$$eval('.diagrams-why:has(+ .reply-code)', (all) => all.map((why) => why.textContent))
  await expect
    .poll(reasons)
    .toEqual([
      'Chart could not be rendered: too many data points (201, max 200). Showing the code instead.',
      'Chart could not be rendered: data point 1 is not a record. Showing the code instead.',
      'Diagram could not be rendered: no nodes found in this diagram. Showing the code instead.',
    ])
  await bench.put('/api/settings', { diagrams: { enabled: false } })
  await gone(page, '.diagrams-why')
  expect(await page.$$('.reply-code')).toHaveLength(3)
})
