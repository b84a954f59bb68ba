import type { WindowSystem } from '../chromium/frame.ts'
import type { Size } from '../desktop.ts'
import { windowCatcher } from './catch.ts'
import { xFrame } from './frame.ts'
import { answer, type XServer } from './server.ts'

/** Windows of the engine on the X server: they can be hidden, and shown without taking the keyboard. */
export function xWindows(server: XServer, name: string): WindowSystem {
  const catchWindow = windowCatcher(server, name)
  return async ({ connection, launch, minimum, floating, changed }) => {
    let targetId = ''
    const id = await catchWindow(async () => {
      targetId = await launch()
    })
    const { bounds } = await connection.send('Browser.getWindowForTarget', { targetId })
    const { width } = await answer<Size>((done) => server.X.GetGeometry(id, done))
    // The engine has settled on a scale for this screen; its own figures tell which.
    server.scale = width / bounds.width!
    return { targetId, frame: xFrame(server, { id, minimum, floating }, changed) }
  }
}
