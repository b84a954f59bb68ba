/** Between the pixels of a screenshot and places on the desktop, over any number of displays. */
import type { ScreenImage } from '../bridge.ts'
import { wholeWithin } from './numbers.ts'

/** The size of a display's picture, and where the display lies. Models count them from 1. */
export type ScreenEntry = Pick<ScreenImage, 'width' | 'height' | 'display'>

export interface Point {
  x: number
  y: number
}

export interface Bounds extends Point {
  width: number
  height: number
}

/** One place for the pointer, in the terms of every way of moving it. `x` and `y` are desktop units. */
export interface PointerPlace extends Point {
  /** From 0 to `AXIS_END` over the whole desktop. */
  nx: number
  ny: number
  /** Screen pixels. */
  px: number
  py: number
}

const AXIS_END = 65_535
const BLACK_IMAGE =
  ' The image is black: a game in exclusive fullscreen cannot be captured. Switch it to borderless or windowed (its video settings or config file), then take a new screenshot.'

/** Where a pixel of that screen's picture lies. Fails with a sentence for the model. */
export function mapPoint(x: number, y: number, index: number, screens: ScreenEntry[]): PointerPlace {
  if (!screens.length) throw new Error('no screen sizes yet: call screenshot_screen first')
  const screen = screens[index - 1]
  if (!screen) throw new Error(`there is no screen ${index}; this PC has ${screens.length}`)
  const { width, height, display } = screen
  const isInside = x >= 0 && x <= width && y >= 0 && y <= height
  if (!isInside) throw new Error(`x/y ${x},${y} is outside screen ${index}'s image (${width}x${height})`)

  const along = (axis: 'x' | 'y', size: 'width' | 'height', share: number) => {
    const start = Math.min(...screens.map(({ display }) => display[axis]))
    const end = Math.max(...screens.map(({ display }) => display[axis] + display[size]))
    const span = Math.max(1, end - start - 1)
    const wanted = display[axis] + share * display[size]
    const onAxis = wholeWithin(((wanted - start) / span) * AXIS_END, 0, AXIS_END)
    const units = start + (onAxis / AXIS_END) * span
    return [onAxis, Math.round(units), Math.round(units * display.scaleFactor)]
  }
  const [nx, unitsX, px] = along('x', 'width', x / width)
  const [ny, unitsY, py] = along('y', 'height', y / height)
  return { nx, ny, x: unitsX, y: unitsY, px, py }
}

/** The pixel and the screen that show a place of the desktop; null when none does. */
export function desktopToImagePoint({ x, y }: Point, screens: ScreenEntry[]) {
  const index = screens.findIndex(
    ({ display: d }) => x >= d.x && x < d.x + d.width && y >= d.y && y < d.y + d.height,
  )
  if (index < 0) return null
  const { width, height, display } = screens[index]
  return {
    x: Math.round(((x - display.x) / display.width) * width),
    y: Math.round(((y - display.y) / display.height) * height),
    screen: index + 1,
  }
}

/** What a model reads beside its screenshots. */
export function describeScreens(shots: ScreenImage[]): string {
  return [
    `Captured ${shots.length} screen(s).`,
    ...shots.map((shot, index) => `Screen ${index + 1}: ${describe(shot)}${shot.black ? BLACK_IMAGE : ''}`),
    'pc_input x/y use the image pixels of the screen you name with "screen" (default 1).',
  ].join('\n')
}

function describe({ name, width, height, display }: ScreenImage): string {
  if (!display) return name || 'screen'
  const size = [display.width, display.height].map((units) => Math.round(units * display.scaleFactor))
  return `${size.join('x')} at ${display.x},${display.y} (image ${width}x${height}).`
}
