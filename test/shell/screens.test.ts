import { expect, test } from 'vitest'
import type { Desktop } from '../../shell/desktop/desktop.ts'
import { captureXDisplays } from '../../shell/desktop/x11/displays.ts'
import { XServer } from '../../shell/desktop/x11/server.ts'
import { captureScreen } from '../../shell/services/screens.ts'
import { startScreen } from './screen.ts'

test('a display that has to be scaled down keeps what it shows', async () => {
  await using _screen = await startScreen('2560x1440')
  const server = await XServer.connect()
  const { X, root } = server
  const sheet = X.AllocID()
  X.CreateWindow(sheet, root, 0, 0, 2560, 700, 0, 0, 0, 0, {
    backgroundPixel: 0xffffff,
    overrideRedirect: true,
  })
  X.MapWindow(sheet)
  const pictures = await captureScreen({ captureDisplays: () => captureXDisplays(server) } as Desktop)
  X.terminate()
  expect(pictures).toMatchObject([{ width: 1920, height: 1080, black: false }])
})
