// Draws the icon files anew from icon.svg: `node build/icons.mjs`.
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'

const HERE = import.meta.dirname
const SIZES = [16, 24, 32, 48, 64, 128, 256, 512]
const WINDOWS_SIZES = [16, 24, 32, 48, 256]
const TRAY_SIZES = [24, 64]
const PAGE_SIZES = [192, 512]
/** Pixels to the inch; the drawing is scaled down from here. */
const DENSITY = 300

/** @param {number} size */
const draw = (size) =>
  sharp(join(HERE, 'icon.svg'), { density: DENSITY })
    .resize(size, size)
    .png({ compressionLevel: 9, palette: true })
    .toBuffer()

mkdirSync(join(HERE, 'icons'), { recursive: true })
for (const size of SIZES) writeFileSync(join(HERE, 'icons', `${size}x${size}.png`), await draw(size))
for (const size of PAGE_SIZES) writeFileSync(join(HERE, '..', 'public', `icon-${size}.png`), await draw(size))
for (const size of TRAY_SIZES) writeFileSync(join(HERE, 'icons', `${size}x${size}.argb`), await pixels(size))
writeFileSync(join(HERE, 'icon.png'), await draw(512))
writeFileSync(join(HERE, 'icon.ico'), container(await Promise.all(WINDOWS_SIZES.map(inFullColour))))

/**
 * Windows reads no palette inside an icon.
 * @param {number} size
 */
async function inFullColour(size) {
  return sharp(await draw(size))
    .ensureAlpha()
    .png({ compressionLevel: 9, palette: false })
    .toBuffer()
}

/**
 * The trays of Linux take bare pixels, with the opacity before the colours.
 * @param {number} size
 */
async function pixels(size) {
  const rgba = await sharp(await draw(size))
    .ensureAlpha()
    .raw()
    .toBuffer()
  return rgba.map((_, at) => rgba[at % 4 ? at - 1 : at + 3])
}

/**
 * Windows keeps the sizes of an icon in one file: a head, an entry for each picture, the pictures.
 * @param {Buffer[]} pictures
 */
function container(pictures) {
  const head = Buffer.alloc(6 + 16 * pictures.length)
  head.writeUInt16LE(1, 2)
  head.writeUInt16LE(pictures.length, 4)
  let offset = head.length
  for (const [index, picture] of pictures.entries()) {
    const entry = 6 + 16 * index
    // 256 is written as 0.
    head.writeUInt8(WINDOWS_SIZES[index] % 256, entry)
    head.writeUInt8(WINDOWS_SIZES[index] % 256, entry + 1)
    head.writeUInt16LE(1, entry + 4)
    head.writeUInt16LE(32, entry + 6)
    head.writeUInt32LE(picture.length, entry + 8)
    head.writeUInt32LE(offset, entry + 12)
    offset += picture.length
  }
  return Buffer.concat([head, ...pictures])
}
