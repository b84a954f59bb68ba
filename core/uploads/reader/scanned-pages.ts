import { readFile } from 'node:fs/promises'
import sharp, { type Sharp } from 'sharp'
import { extractImages, getDocumentProxy, getResolvedPDFJS } from 'unpdf'
import { AS_JPEG, LONGEST } from './picture.ts'

type Pdf = Awaited<ReturnType<typeof getDocumentProxy>>
type Page = Awaited<ReturnType<Pdf['getPage']>>

/** How much of a scanned page its pictures cover, at least. What is drawn otherwise would be missing. */
const COVERED = 0.6
/** Milliseconds. After that long, no further page is begun: the reader waits 30 seconds. */
const LONG_ENOUGH = 20_000

export interface ScannedPages {
  /** JPEG files in Base64, by the numbers of their pages. */
  pictures: Map<number, string>
  /** How many pages the PDF has. */
  count: number
}

/** Pages of a PDF as they are seen, but for those that draw more than pictures. */
export default async function scannedPages({
  source,
  pages,
}: {
  source: string | Uint8Array
  pages: number[]
}): Promise<ScannedPages> {
  const bytes = new Uint8Array(typeof source === 'string' ? await readFile(source) : source)
  const document = await getDocumentProxy(bytes, {
    verbosity: 0,
    isOffscreenCanvasSupported: false,
    isImageDecoderSupported: false,
  })
  const end = performance.now() + LONG_ENOUGH
  const pictures = new Map<number, string>()
  try {
    for (const number of pages) {
      if (number > document.numPages || performance.now() > end) break
      const page = await document.getPage(number)
      const drawn = await draw(document, page)
      if (drawn) pictures.set(number, (await drawn.jpeg(AS_JPEG).toBuffer()).toString('base64'))
      page.cleanup()
    }
    return { pictures, count: document.numPages }
  } finally {
    await document.loadingTask.destroy()
  }
}

/** A scanner stores a page as one picture, as strips, or as letters above their paper. */
async function draw(document: Pdf, page: Page): Promise<Sharp | undefined> {
  const images = await extractImages(document, page.pageNumber)
  const [x0, y0, x1, y1] = page.view
  const covered = images.reduce((sum, { bounds }) => sum + bounds.width * bounds.height, 0)
  if (covered < COVERED * (x1 - x0) * (y1 - y0)) return

  const left = Math.min(...images.map(({ bounds }) => bounds.x))
  const right = Math.max(...images.map(({ bounds }) => bounds.x + bounds.width))
  const bottom = Math.min(...images.map(({ bounds }) => bounds.y))
  const top = Math.max(...images.map(({ bounds }) => bounds.y + bounds.height))
  const scale = LONGEST / Math.max(right - left, top - bottom)
  const pixels = (length: number) => Math.round(length * scale)
  const turn = await turnOf(page)
  const layers = images.map(async ({ data, width, height, bounds }) => {
    const place = { left: pixels(bounds.x - left), top: pixels(top - bounds.y - bounds.height) }
    const size = {
      width: Math.max(1, pixels(bounds.x - left + bounds.width) - place.left),
      height: Math.max(1, pixels(top - bounds.y) - place.top),
    }
    const input = await sharp(data, { raw: { width, height, channels: 4 } })
      .rotate(-turn)
      .resize({ ...size, fit: 'fill' })
      .raw()
      .toBuffer()
    return { input, raw: { ...size, channels: 4 as const }, ...place }
  })
  const paper = { width: pixels(right - left), height: pixels(top - bottom), channels: 3 as const }
  const { data, info } = await sharp({ create: { ...paper, background: 'white' } })
    .composite(await Promise.all(layers))
    .raw()
    .toBuffer({ resolveWithObject: true })
  return sharp(data, { raw: info }).rotate(page.rotate)
}

/** Degrees, against the clock, by which a page turns its first picture. */
async function turnOf(page: Page): Promise<number> {
  const { OPS } = await getResolvedPDFJS()
  const { fnArray, argsArray } = await page.getOperatorList()
  const kept: number[] = []
  let turn = 0
  for (const [at, step] of fnArray.entries()) {
    if (step === OPS.save) kept.push(turn)
    else if (step === OPS.restore) turn = kept.pop() ?? 0
    else if (step === OPS.transform) turn += Math.atan2(argsArray[at][1], argsArray[at][0])
    else if (step === OPS.paintImageXObject) break
  }
  return Math.round((turn * 2) / Math.PI) * 90
}
