/** Pictures of the screen where there is no X server to ask. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import dbus from 'dbus-native'
import sharp from 'sharp'
import { expect, onTestFinished, test, vi } from 'vitest'
import { captureDisplays } from '../../shell/desktop/capture/capture.ts'
import { captureMacDisplays } from '../../shell/desktop/capture/mac.ts'
import { plainDisplay } from '../../shell/desktop/capture/pictures.ts'
import { captureThroughPortal } from '../../shell/desktop/capture/portal.ts'
import { captureWindowsDisplays } from '../../shell/desktop/capture/windows.ts'
import type { Desktop } from '../../shell/desktop/desktop.ts'
import { captureScreen } from '../../shell/services/screens.ts'
import { startBus } from '../core/screen/desktop.ts'
import { fakeProgram } from '../fakes/program.ts'
import { freshFolder } from '../start.ts'

/**
 * The cast hides that only `captureDisplays` exists here: a capture that reaches for anything else
 * on the desktop gets undefined.
 */
const imagesBy = (captureDisplays: Desktop['captureDisplays']) =>
  captureScreen({ captureDisplays } as Desktop)

/** White on the left and black on the right. */
async function twoHalves(): Promise<string> {
  const file = join(await freshFolder(), 'Screenshot from today.png')
  // 256 white columns plus 256 black ones give 512 x 144, so each half has the 16:9 shape of the
  // displays it is cut for.
  await sharp({ create: { width: 256, height: 144, channels: 3, background: 'white' } })
    .extend({ right: 256, background: 'black' })
    .toFile(file)
  return file
}

/** A desktop portal that responds before it has even answered the call. */
async function startPortal(respond: () => [code: number, uri?: string]) {
  const bus = dbus.sessionBus() as any
  // The returned object path is a dummy. The response is sent on the path built from sender and
  // token, so a caller that listened only on the returned path would miss it.
  bus.setMethodCallHandler(
    '/org/freedesktop/portal/desktop',
    'org.freedesktop.portal.Screenshot',
    'Screenshot',
    [() => '/unused', 'o'],
  )
  // Prepending puts this listener ahead of those already on the connection, so the Response signal
  // goes out before the method call is answered. A caller must subscribe before it calls.
  bus.connection.prependListener('message', ({ member, sender, body }: any) => {
    if (member !== 'Screenshot') return
    const [token] = JSON.stringify(body).match(/brennic[\da-f]{12}/)!
    // A sender such as `:1.42` becomes `1_42` in the path: the colon is cut off and dots turn into
    // underscores.
    const path = `/org/freedesktop/portal/desktop/request/${sender.slice(1).replaceAll('.', '_')}/${token}`
    const [code, uri] = respond()
    bus.sendSignal(path, 'org.freedesktop.portal.Request', 'Response', 'ua{sv}', [
      code,
      uri ? [['uri', ['s', uri]]] : [],
    ])
  })
  // The name is claimed last, so nobody can find the portal before its handler and listener are in
  // place.
  await bus.requestName('org.freedesktop.portal.Desktop', 0)
  return { [Symbol.dispose]: () => bus.connection.end() }
}

test("under Wayland the portal's one picture is cut into the displays, and its file is removed", async () => {
  await using _bus = await startBus()
  onTestFinished(() => void vi.unstubAllEnvs())
  vi.stubEnv('WAYLAND_DISPLAY', 'wayland-0')
  await expect(captureDisplays()).rejects.toThrow(/^Screen capture failed: .*org\.freedesktop\.portal.*\.$/)

  const file = await twoHalves()
  // The portal reads this variable anew at each call, so assigning to it later changes the next
  // response.
  let response: [number, string?] = [0, pathToFileURL(file).href]
  using _portal = await startPortal(() => response)
  const displays = [
    plainDisplay('Laptop', { x: -1280, y: 0, width: 1280, height: 720 }, 2),
    plainDisplay('Projector', { x: 0, y: 0, width: 1280, height: 720 }),
  ]
  // The displays span x from -1280 to 1280, so the white left half belongs to Laptop and the black
  // right half to Projector. Both expected widths are the display's width times its scale times
  // 0.75: 1280 x 2 x 0.75 = 1920 and 1280 x 1 x 0.75 = 960.
  expect(await imagesBy(() => captureThroughPortal(displays))).toMatchObject([
    { name: 'Laptop', width: 1920, height: 1080, black: false, display: { x: -1280, scaleFactor: 2 } },
    { name: 'Projector', width: 960, height: 540, black: true, display: { x: 0, scaleFactor: 1 } },
  ])
  expect(existsSync(file)).toBe(false)

  // The portal still reports success, but with the address of the file that the first capture
  // removed.
  await expect(captureDisplays()).rejects.toThrow(
    'Screen capture failed: the desktop returned an empty image.',
  )
  response = [1]
  await expect(captureDisplays()).rejects.toThrow(
    'Screen capture failed: the screenshot was cancelled on screen.',
  )
})

test('on Windows the pictures come through a pipe', async () => {
  // Each picture is a header of four 32-bit integers (x, y, width, height) followed by 400 x 300 x
  // 4 = 480,000 bytes of pixels. Nothing separates the two pictures, so the reader has to take the
  // length from the header.
  fakeProgram(
    'powershell.exe',
    `for (const [x, shade] of [[0, 200], [-400, 0]])
      for (const bytes of [Int32Array.of(x, -20, 400, 300).buffer, Buffer.alloc(400 * 300 * 4, Buffer.of(shade, shade, shade, 255))])
        process.stdout.write(Buffer.from(bytes))`,
  )
  expect(await imagesBy(captureWindowsDisplays)).toMatchObject([
    { width: 400, height: 300, black: false, display: { x: 0, y: -20, width: 400, scaleFactor: 1 } },
    { black: true, display: { x: -400 } },
  ])
  fakeProgram('powershell.exe', 'console.error("The handle is invalid"); process.exit(1)')
  await expect(captureWindowsDisplays()).rejects.toThrow(/^The handle is invalid$/)
})

test('on macOS displays are counted from the top, and a refusal names the permission', async () => {
  // These y values count upwards from the bottom of the main display. Above has its top edge at
  // 900 + 1080 = 1980, which is 1080 over the main display's top at 900, hence the expected y of
  // -1080.
  const screens = [
    { name: 'Built-in', scale: 2, x: 0, y: 0, width: 1440, height: 900 },
    { name: 'Above', scale: 1, x: 0, y: 900, width: 1920, height: 1080 },
  ]
  const tell = (mayCapture: boolean) =>
    fakeProgram('osascript', `console.log('${JSON.stringify({ mayCapture, screens })}')`)
  tell(true)
  // The last argument is taken as the path to write to. The copied picture is 512 pixels wide,
  // which is the width expected below.
  fakeProgram('screencapture', `require('node:fs').copyFileSync('${await twoHalves()}', process.argv.at(-1))`)
  expect(await imagesBy(captureMacDisplays)).toMatchObject([
    { name: 'Built-in', width: 512, display: { y: 0, height: 900, scaleFactor: 2 } },
    { name: 'Above', display: { y: -1080 } },
  ])
  // This fake exits with code 0 and writes no picture, so the exit code alone does not reveal the
  // failure.
  fakeProgram('screencapture', 'console.error("could not create image from rect")')
  await expect(captureMacDisplays()).rejects.toThrow(/^could not create image.*Screen Recording$/)
  // The failing `screencapture` is still in place, yet the message differs: the refusal is
  // reported instead of that program's error.
  tell(false)
  await expect(captureMacDisplays()).rejects.toThrow(/^macOS shows no other program's windows.*Recording$/)
})
