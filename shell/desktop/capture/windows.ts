import { execFile } from 'node:child_process'
import { join } from 'node:path'
import { POWERSHELL_START } from '../../../core/pc/shell.ts'
import { childEnv } from '../../../core/system/platform.ts'
import type { DisplayPicture } from '../desktop.ts'
import { PATIENCE, plainDisplay } from './pictures.ts'

const SCRIPT = "$ErrorActionPreference = 'Stop'; Add-Type -Path $env:BRENNIC_SOURCE; [Screens]::Print()"
const MAX_BYTES = 2 ** 30
const MAX_ERROR = 300
/** Left, top, width and height, four bytes each. */
const HEAD = 16

/** The pictures come through a pipe: those for a private chat must not touch the disk. */
export function captureWindowsDisplays(): Promise<DisplayPicture[]> {
  const env = childEnv({ BRENNIC_SOURCE: join(import.meta.dirname, 'Screens.cs') })
  const options = {
    env,
    encoding: 'buffer',
    windowsHide: true,
    maxBuffer: MAX_BYTES,
    timeout: PATIENCE,
  } as const
  return new Promise<Buffer>((resolve, reject) => {
    const child = execFile(
      'powershell.exe',
      [...POWERSHELL_START, '-Command', SCRIPT],
      options,
      (error, out, err) =>
        error ? reject(new Error(String(err).trim().slice(0, MAX_ERROR) || 'no answer')) : resolve(out),
    )
    child.stdin?.end()
  }).then(readPictures)
}

/**
 * The displays are measured in real pixels, whatever their scale. With different scales side by side no other
 * unit holds over the whole desktop, and the pointer and the controls count in it too.
 */
function readPictures(bytes: Buffer): DisplayPicture[] {
  const pictures: DisplayPicture[] = []
  for (let at = 0; at < bytes.length; ) {
    const [x, y, width, height] = [0, 4, 8, 12].map((offset) => bytes.readInt32LE(at + offset))
    const end = at + HEAD + width * height * 4
    if (width < 1 || height < 1 || end > bytes.length) throw new Error('the picture was damaged')
    const display = plainDisplay(`Screen ${pictures.length + 1}`, { x, y, width, height })
    pictures.push({ display, width, height, pixels: bytes.subarray(at + HEAD, end) })
    at = end
  }
  return pictures
}
