import { errorText } from '../../../common/errors.ts'
import { IS_MAC, IS_WIN } from '../../../core/system/platform.ts'
import type { Display, DisplayPicture } from '../desktop.ts'
import { captureXDisplays, xDisplays } from '../x11/displays.ts'
import type { XServer } from '../x11/server.ts'
import { captureMacDisplays } from './mac.ts'
import { captureThroughPortal } from './portal.ts'
import { captureWindowsDisplays } from './windows.ts'

/** What every display shows, by this system's own way. */
export async function captureDisplays(server?: XServer): Promise<DisplayPicture[]> {
  const capture = wayOfCapturing(server)
  if (!capture) throw new Error('Screen capture is not available here.')
  try {
    return await capture()
  } catch (error) {
    throw new Error(`Screen capture failed: ${errorText(error).replace(/\.$/, '')}.`)
  }
}

export function wayOfCapturing(server?: XServer) {
  if (IS_WIN) return captureWindowsDisplays
  if (IS_MAC) return captureMacDisplays
  // An X server beside Wayland knows where the displays lie, but sees only its own windows.
  const displays = async (): Promise<Display[]> => (server ? xDisplays(server) : [])
  if (process.env.WAYLAND_DISPLAY) return async () => captureThroughPortal(await displays())
  return server && (() => captureXDisplays(server))
}
