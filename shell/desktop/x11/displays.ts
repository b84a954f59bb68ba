import type { Display, DisplayPicture, Rect } from '../desktop.ts'
import { answer, type XServer } from './server.ts'

interface Output {
  name: string
  /** In screen pixels. */
  area: Rect
  /** The person's main display. */
  isPrimary?: boolean
}

/** A picture in which each pixel is one number. */
const Z_PIXMAP = 2
const ALL_PLANES = 0xffffffff
const BYTES = 4
const OPAQUE = 255
/** Rows fetched at once: the whole picture of a large screen is more than one answer should hold up. */
const ROWS = 256

export async function xDisplays(server: XServer): Promise<Display[]> {
  const outputs = await readOutputs(server)
  const taskArea = await readTaskArea(server, Math.max(...outputs.map(({ area }) => area.x + area.width)))
  const { scale } = server
  return outputs.map(({ name, area }) => ({
    name,
    bounds: scaled(area, 1 / scale),
    workArea: scaled(taskArea ? overlap(area, taskArea) : area, 1 / scale),
    scaleFactor: scale,
  }))
}

export async function captureXDisplays(server: XServer): Promise<DisplayPicture[]> {
  const [outputs, displays] = await Promise.all([readOutputs(server), xDisplays(server)])
  const pictures: DisplayPicture[] = []
  for (const [index, { area }] of outputs.entries()) {
    const pixels = await readPixels(server, area)
    pictures.push({ display: displays[index], width: area.width, height: area.height, pixels })
  }
  return pictures
}

async function readPixels({ X, root }: XServer, { x, y, width, height }: Rect): Promise<Buffer> {
  const pixels = Buffer.alloc(width * height * BYTES)
  for (let row = 0; row < height; row += ROWS) {
    const rows = Math.min(ROWS, height - row)
    const { data } = await answer<{ data: Buffer }>((done) =>
      X.GetImage(Z_PIXMAP, root, x, y + row, width, rows, ALL_PLANES, done),
    )
    data.copy(pixels, row * width * BYTES, 0, rows * width * BYTES)
  }
  // The server keeps blue first, and mostly 0 in the fourth byte, which would read as see-through.
  for (let at = 0; at < pixels.length; at += BYTES) {
    const blue = pixels[at]
    pixels[at] = pixels[at + 2]
    pixels[at + 2] = blue
    pixels[at + 3] = OPAQUE
  }
  return pixels
}

/** The displays in use; the whole screen where the server does not tell them apart. */
async function readOutputs({ X, root, display }: XServer): Promise<Output[]> {
  const { pixel_width: width, pixel_height: height } = display.screen[0]
  const screen = [{ name: 'Screen', area: { x: 0, y: 0, width, height } }]
  try {
    const randr = await answer<any>((done) => X.require('randr', done))
    const resources = await answer<any>((done) => randr.GetScreenResourcesCurrent(root, done))
    const primary = await answer<number>((done) => randr.GetOutputPrimary(root, done))
    const outputs: Output[] = []
    for (const crtc of resources.crtcs) {
      const info = await answer<any>((done) => randr.GetCrtcInfo(crtc, resources.config_timestamp, done))
      if (!info.mode || !info.output.length) continue
      const { name } = await answer<any>((done) =>
        randr.GetOutputInfo(info.output[0], resources.config_timestamp, done),
      )
      const { x, y, width, height } = info
      outputs.push({ name, area: { x, y, width, height }, isPrimary: info.output.includes(primary) })
    }
    return outputs.length ? arrange(outputs) : screen
  } catch {
    return screen
  }
}

/** The main display first, and a projector that only mirrors another not at all. */
export function arrange(outputs: Output[]): Output[] {
  const sorted = outputs.toSorted((one, other) => Number(!!other.isPrimary) - Number(!!one.isPrimary))
  return sorted.filter(
    ({ area }, index) =>
      !sorted.some(
        (other, place) =>
          place !== index && liesIn(area, other.area) && (place < index || !liesIn(other.area, area)),
      ),
  )
}

const liesIn = (one: Rect, other: Rect): boolean =>
  one.x >= other.x &&
  one.y >= other.y &&
  one.x + one.width <= other.x + other.width &&
  one.y + one.height <= other.y + other.height

/** What the window manager's bars leave free of the whole desktop. */
async function readTaskArea(server: XServer, screenWidth: number): Promise<Rect | undefined> {
  const [[x, y, width, height], [desktopWidth = screenWidth]] = await Promise.all([
    server.read(server.root, '_NET_WORKAREA'),
    server.read(server.root, '_NET_DESKTOP_GEOMETRY'),
  ])
  if (!height) return undefined
  // No desktop is smaller than its screen: since the display's scale was raised, KDE tells both in other pixels.
  return scaled({ x, y, width, height }, Math.max(1, screenWidth / desktopWidth))
}

function overlap(one: Rect, other: Rect): Rect {
  const x = Math.max(one.x, other.x)
  const y = Math.max(one.y, other.y)
  const right = Math.min(one.x + one.width, other.x + other.width)
  const bottom = Math.min(one.y + one.height, other.y + other.height)
  return right > x && bottom > y ? { x, y, width: right - x, height: bottom - y } : one
}

const scaled = ({ x, y, width, height }: Rect, factor: number): Rect => ({
  x: Math.round(x * factor),
  y: Math.round(y * factor),
  width: Math.round(width * factor),
  height: Math.round(height * factor),
})
