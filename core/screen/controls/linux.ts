import { join } from 'node:path'
import { safeJson } from '../../../common/json.ts'
import type { ShellOptions } from '../../system/platform.ts'
import { NO_BINDINGS, runPython } from '../../system/python.ts'
import type { Bounds, Point } from '../displays.ts'
import {
  findGnomeWindow,
  findXWindow,
  gnomeFrame,
  mayHaveExtension,
  xFrame,
  xWindows,
} from '../linux-windows.ts'
import { type Listing, placed, readControls } from './elements.ts'

const INSTALL =
  'Listing controls needs the accessibility service: sudo apt install python3-gi gir1.2-atspi-2.0 at-spi2-core'
const PLACE_UNKNOWN = 'This desktop does not tell where the window lies'

const SILENT =
  'After a restart this program may list them: some look only at their start whether anybody asks for their controls.'
const CHROMIUM_SILENT =
  'Chromium, and what is built on it, lists its controls only when it was started with --force-renderer-accessibility.'

interface Printed {
  title?: string
  toolkit?: string
  /** The places count from the window's corner. */
  relative?: boolean
  /** The window itself comes first. */
  controls?: unknown
}

/** In screen pixels, however the program counts: a wrong place would be a click into something else. */
export async function enumerateLinuxElements(name: string, options: ShellOptions): Promise<Listing> {
  // Under Wayland X11 knows only some of the windows.
  const window = process.env.WAYLAND_DISPLAY ? undefined : await findXWindow(name)
  const onGnome = window === undefined && name ? await findGnomeWindow(name) : undefined
  if (window === null || onGnome === '') return { controls: [] }
  const place = window && (await xFrame(window))
  const env = {
    ...options.env,
    BRENNIC_WINDOW: onGnome ?? name,
    BRENNIC_TITLE: window?.title,
    BRENNIC_PID: window?.pid,
    BRENNIC_PLACE: place && [place.x, place.y, place.width].join(' '),
  }
  const { code, out } = await runPython(join(import.meta.dirname, 'list-linux.py'), [], { ...options, env })
  if (code === NO_BINDINGS || code === -1) return { controls: [], advice: INSTALL }
  const printed = (code === 0 && safeJson<Printed | null>(out)) || {}
  const controls = readControls(printed.controls)
  if (!controls.length) return { controls, advice: window && SILENT }

  const { title = '', toolkit, relative } = printed
  if (toolkit === 'chromium' && controls.length === 1) return { controls: [], advice: CHROMIUM_SILENT }
  const listed = controls[0].bounds
  const shown = window ?? (await xWindows())?.find((one) => one.title === title.trim())
  const onX = place ?? (shown && (await xFrame(shown)))
  // Under Wayland no program knows where its window is.
  const knowsPlace = !relative && (onX || !process.env.WAYLAND_DISPLAY)
  const frame = onX ?? (knowsPlace ? listed : await gnomeFrame(title))
  if (!frame) {
    const wayOut = mayHaveExtension() ? ': run installer-linux/prereqs.sh as root.' : '.'
    return { controls: [], advice: `${PLACE_UNKNOWN}${wayOut}` }
  }

  // On a doubled display GTK counts in its own units, other toolkits in pixels. Only the listing may count a shadow.
  const scale = Math.max(1, Math.round(frame.width / listed.width))
  return { controls: placed(controls, scale, knowsPlace ? undefined : shiftOnto(frame, listed, scale)) }
}

/** The two differ by a shadow all round, or else by a title bar on top. */
function shiftOnto(frame: Bounds, listed: Bounds, scale: number): Point {
  const side = (frame.width / scale - listed.width) / 2
  const spare = frame.height / scale - listed.height
  return { x: frame.x / scale + side - listed.x, y: frame.y / scale + (side ? spare / 2 : spare) - listed.y }
}
