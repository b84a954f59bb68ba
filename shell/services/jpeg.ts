import type { ToolImage } from '../../common/tools.ts'

/** A picture as models and pages take it, scaled down to `width` when it is wider. */
export async function toJpeg(picture: Buffer, quality: number, width: number): Promise<ToolImage> {
  const { default: sharp } = await import('sharp')
  const data = await sharp(picture).resize({ width, withoutEnlargement: true }).jpeg({ quality }).toBuffer()
  return { mime: 'image/jpeg', data: data.toString('base64') }
}
