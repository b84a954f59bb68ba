import sharp from 'sharp'
import type { ScreenImage } from '../../../core/bridge.ts'

/** A display of 800 by 400 pixels in one colour, as the shell captures it. */
export async function shot(background: string, x = 0): Promise<ScreenImage> {
  const size = { width: 800, height: 400 }
  const picture = await sharp({ create: { ...size, channels: 3, background } })
    .jpeg()
    .toBuffer()
  const display = { x, y: 0, ...size, scaleFactor: 1 }
  const data = picture.toString('base64')
  return { mime: 'image/jpeg', data, name: background, ...size, black: background === 'black', display }
}
