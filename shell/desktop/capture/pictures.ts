import type { Sharp } from 'sharp'
import type { Display, DisplayPicture, Rect } from '../desktop.ts'

/** Pixels across the widest display's picture, as models get it. */
export const WIDEST = 1920
/** For a program that takes a picture, and may have to ask the person first. */
export const PATIENCE = 40_000

export const plainDisplay = (name: string, bounds: Rect, scaleFactor = 1): Display => ({
  name,
  bounds,
  workArea: bounds,
  scaleFactor,
})

export async function toPicture(display: Display, image: Sharp): Promise<DisplayPicture> {
  const { data, info } = await image.ensureAlpha().raw().toBuffer({ resolveWithObject: true })
  return { display, width: info.width, height: info.height, pixels: data }
}
