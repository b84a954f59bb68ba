/** Under Wayland only the desktop itself may look at the screen. Its portal gives one picture of all displays. */
import { randomBytes } from 'node:crypto'
import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { safeJson } from '../../../common/json.ts'
import { runPython } from '../../../core/system/python.ts'
import type { Display, DisplayPicture, Size } from '../desktop.ts'
import { PATIENCE, plainDisplay, toPicture, WIDEST } from './pictures.ts'

interface PortalAnswer {
  code?: number
  uri?: string
  error?: string
}

const MAX_ERROR = 300
const REFUSALS: Record<number, string> = {
  1: 'the screenshot was cancelled on screen',
  2: 'the desktop did not allow it: run install-brennic-ai.sh again (it grants Brennic AI the screenshot permission), or allow it once when GNOME asks',
  4: 'the desktop did not answer in 25 s (a permission prompt may be waiting on screen)',
}

/** Where nobody tells the displays apart, the whole desktop counts as one. */
export async function captureThroughPortal(known: Display[]): Promise<DisplayPicture[]> {
  const { default: sharp } = await import('sharp')
  const file = await askPortal()
  let picture: Buffer
  let size: Size
  try {
    picture = await readFile(file)
    size = await sharp(picture).metadata()
  } catch {
    throw new Error('the desktop returned an empty image')
  } finally {
    await rm(file).catch(() => {})
  }

  const whole = plainDisplay('Screen 1', { x: 0, y: 0, width: size.width, height: size.height })
  const displays = known.length ? known : [whole]
  const pixelsAcross = ({ bounds, scaleFactor }: Display) => bounds.width * scaleFactor
  const scale = Math.min(1, WIDEST / Math.max(...displays.map(pixelsAcross)))
  return Promise.all(
    displays.map((display) => {
      const piece = sharp(picture).extract(pieceOf(display, displays, size))
      return toPicture(display, piece.resize(Math.max(1, Math.round(pixelsAcross(display) * scale))))
    }),
  )
}

/** The path of the picture. */
async function askPortal(): Promise<string> {
  const token = `brennic${randomBytes(6).toString('hex')}`
  const { out, err } = await runPython(join(import.meta.dirname, 'portal.py'), [token], {
    timeoutMs: PATIENCE,
  })
  const { code, uri, error } = safeJson<PortalAnswer | null>(out.trim().split('\n').at(-1)) ?? {}
  if (code === undefined) throw new Error((err.trim() || out.trim() || 'no answer').slice(0, MAX_ERROR))
  if (code !== 0 || !uri) throw new Error(REFUSALS[code] ?? error ?? `code ${code}`)
  return fileURLToPath(uri)
}

/** Where one display lies in the picture of all. */
function pieceOf({ bounds }: Display, all: Display[], picture: Size) {
  const along = (axis: 'x' | 'y', size: keyof Size) => {
    const start = Math.min(...all.map(({ bounds }) => bounds[axis]))
    const end = Math.max(...all.map(({ bounds }) => bounds[axis] + bounds[size]))
    const scale = picture[size] / Math.max(1, end - start)
    const from = Math.round((bounds[axis] - start) * scale)
    // Both rounded up, start and length would reach beyond the picture.
    return [from, Math.min(Math.round(bounds[size] * scale), picture[size] - from)]
  }
  const [left, width] = along('x', 'width')
  const [top, height] = along('y', 'height')
  return { left, top, width, height }
}
