/** A full canvas board under the pointer, and what a broken artifact costs the core. */
import { sanitizeArtifact } from '../../core/artifacts/sanitize.ts'
import { CANVAS_MAX_CARDS } from '../../core/canvas/cards.ts'
import { watch } from './frames.ts'
import { print } from './print.ts'
import { addChat, openWindow } from './window.ts'

const BODY =
  '**Keep a tenth** of each drive free: below that, writing slows down.\n\n- Check on Friday\n- Order `boxes`'
const COLUMNS = 10
const DRAG_STEPS = 180

const PAGE_SIZE = 480 * 1024
const UNCLOSED = [
  '<div>',
  '<script ',
  '<script src=a>',
  '<iframe>',
  '<embed ',
  '<meta ',
  '<!--',
  '<head a=',
  ' src="//',
  " href='javascript:",
  ' ',
]

export function benchArtifacts(): void {
  const pages = UNCLOSED.flatMap((piece) => {
    const run = piece.repeat(PAGE_SIZE / piece.length)
    return [run, `<form ${run}>`]
  })
  const longest = Math.max(...pages.map((page) => timed(() => sanitizeArtifact(page))))
  print('Cleaning 480 KB of unclosed tags, at worst', `${longest.toFixed(0)} ms`, '100 ms')
}

function timed(work: () => unknown): number {
  const start = performance.now()
  work()
  return performance.now() - start
}

export async function benchCanvas(): Promise<void> {
  await using window = await openWindow((app) => {
    const { id } = addChat(app, 'Board')
    app.store.saveSettings({ split: { chatIds: [id], ratio: 0.5, focused: 0 } })
    const add = (n: number) =>
      app.canvas.createCard(id, {
        title: `Card ${n}`,
        body: BODY,
        x: 40 + (n % COLUMNS) * 200,
        y: 40 + Math.floor(n / COLUMNS) * 140,
      })
    for (let n = 0; n < CANVAS_MAX_CARDS - 1; n++) add(n)
    print(
      'A change of a full board holds the core',
      `${timed(() => add(CANVAS_MAX_CARDS - 1)).toFixed(0)} ms`,
      '50 ms',
    )
  })
  const { page } = window
  await page.locator('[aria-label="Open canvas board"]').click()
  await page.waitForSelector(`.canvas-card:nth-child(${CANVAS_MAX_CARDS})`)

  for (const zoom of ['100 %', '25 %']) {
    for (const [what, handle] of [
      ['Dragging a card', '.canvas-card > header'],
      ['Panning', '.canvas-surface'],
    ]) {
      const { x, y } = (await (await page.$(handle))!.boundingBox())!
      await page.mouse.move(x + 6, y + 6)
      await page.evaluate(watch)
      await page.mouse.down()
      await page.mouse.move(x + 106, y + 106, { steps: DRAG_STEPS })
      await page.mouse.up()
      const { frames, seconds, blocked } = await page.evaluate(() => watched())
      print(
        `${what} among 200 at ${zoom}`,
        `${(frames / seconds).toFixed(0)} frames a second, ${blocked.toFixed(0)} ms blocked`,
        '55, 0 ms',
      )
    }
    for (let step = 0; step < 3; step++) await page.click('[aria-label="Zoom out"]')
  }
}
