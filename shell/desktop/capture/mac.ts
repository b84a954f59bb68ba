import { mkdtempDisposable, readFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { allowOnMac } from '../../../core/system/mac-permission.ts'
import { runProgram } from '../../../core/system/platform.ts'
import type { Display, DisplayPicture, Rect } from '../desktop.ts'
import { PATIENCE, plainDisplay, toPicture } from './pictures.ts'

/** It asks for the permission, too: without it a picture may show the wallpaper alone, and nobody would know. */
const SCREENS = `ObjC.import('AppKit')
ObjC.bindFunction('CGPreflightScreenCaptureAccess', ['bool', []])
ObjC.bindFunction('CGRequestScreenCaptureAccess', ['bool', []])
JSON.stringify({
  mayCapture: !!($.CGPreflightScreenCaptureAccess() || $.CGRequestScreenCaptureAccess()),
  screens: $.NSScreen.screens.js.map(({ localizedName, frame, backingScaleFactor }) => ({
    name: localizedName.js, scale: backingScaleFactor,
    x: frame.origin.x, y: frame.origin.y, width: frame.size.width, height: frame.size.height,
  })),
})`

interface Screens {
  mayCapture: boolean
  screens: (Rect & { name: string; scale: number })[]
}

/** The system's program writes only files; they lie in a folder of this user's alone until they are read. */
export async function captureMacDisplays(): Promise<DisplayPicture[]> {
  const { default: sharp } = await import('sharp')
  const displays = await macDisplays()
  await using folder = await mkdtempDisposable(join(tmpdir(), 'brennic-'))
  const pictures: DisplayPicture[] = []
  for (const display of displays) {
    const { x, y, width, height } = display.bounds
    const file = join(folder.path, `${pictures.length}.png`)
    const args = ['-x', '-t', 'png', `-R${x},${y},${width},${height}`, file]
    const { err } = await runProgram('screencapture', args, { timeoutMs: PATIENCE })
    const picture = await readFile(file).catch(() => {
      throw new Error(`${err.trim() || 'no picture was made'}. ${allowOnMac('Screen Recording')}`)
    })
    pictures.push(await toPicture(display, sharp(picture)))
  }
  return pictures
}

async function macDisplays(): Promise<Display[]> {
  const { code, out, err } = await runProgram('osascript', ['-l', 'JavaScript', '-e', SCREENS], {
    timeoutMs: PATIENCE,
  })
  if (code !== 0) throw new Error(err.trim() || 'no answer')
  const { mayCapture, screens }: Screens = JSON.parse(out)
  if (!mayCapture)
    throw new Error(`macOS shows no other program's windows. ${allowOnMac('Screen Recording')}`)
  // Frames count upwards from the first screen's lower edge; captures, controls and the pointer down from its top.
  return screens.map(({ name, scale, ...frame }) =>
    plainDisplay(name, { ...frame, y: screens[0].height - frame.y - frame.height }, scale),
  )
}
