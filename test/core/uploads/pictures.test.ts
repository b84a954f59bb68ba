import { readdir, rm } from 'node:fs/promises'
import sharp, { type Sharp } from 'sharp'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { ModelInfo } from '../../../common/models/models.ts'
import { Store } from '../../../core/store/store.ts'
import { attachmentParts } from '../../../core/uploads/attachments.ts'
import { pictureCopy } from '../../../core/uploads/pictures.ts'
import { savePrivateUpload, saveUpload } from '../../../core/uploads/uploads.ts'
import { freshFolder } from '../../start.ts'

const SEES: ModelInfo = { provider: 'local', id: 'sees', name: 'Sees', free: true, vision: true }
const PLACE = { IFD0: { Make: 'Phone' }, IFD3: { GPSLatitudeRef: 'N', GPSLatitude: '52/1 31/1 0/1' } }

let store: Store

beforeAll(async () => (store = new Store(await freshFolder())))
afterAll(() => rm(store.dir, { recursive: true, force: true }))

/** A red picture with a blue quarter at its top. */
async function drawn(width: number, height: number): Promise<Sharp> {
  const top = { create: { width, height: height / 4, channels: 3 as const, background: '#00f' } }
  const whole = sharp({ create: { width, height, channels: 3, background: '#f00' } })
  return sharp(
    await whole
      .composite([{ input: top, top: 0, left: 0 }])
      .removeAlpha()
      .png()
      .toBuffer(),
  )
}

/** A bitmap as Windows writes it: blue before red, and the lowest row first. */
async function bitmap(width: number, height: number): Promise<Buffer> {
  const pixels = await (await drawn(width, height)).flip().raw().toBuffer()
  const header = Buffer.alloc(54)
  header.write('BM')
  header.writeUInt32LE(54, 10)
  header.writeUInt32LE(40, 14)
  header.writeInt32LE(width, 18)
  header.writeInt32LE(height, 22)
  header.writeUInt16LE(24, 28)
  for (let at = 0; at < pixels.length; at += 3) pixels.subarray(at, at + 3).reverse()
  return Buffer.concat([header, pixels])
}

/** Grey squares of that size and brightness, each a page of its own. */
function tiff(...pages: [size: number, grey: number][]): Buffer {
  const LENGTH = 128
  const file = Buffer.alloc(8 + LENGTH * pages.length)
  file.write('II*\0\x08')
  for (const [i, [size, grey]] of pages.entries()) {
    const at = 8 + LENGTH * i
    // Width, height, bits, no packing, black is zero, place, rows, bytes.
    const facts = [256, size, 257, size, 258, 8, 259, 1, 262, 1, 273, at + 110, 278, size, 279, size * size]
    file.writeUInt16LE(facts.length / 2, at)
    for (let n = 0; n < facts.length; n += 2) {
      const entry = at + 2 + 6 * n
      file.writeUInt16LE(facts[n], entry)
      file.writeUInt16LE(4, entry + 2)
      file.writeUInt32LE(1, entry + 4)
      file.writeUInt32LE(facts[n + 1], entry + 8)
    }
    file.writeUInt32LE(i + 1 < pages.length ? at + LENGTH : 0, at + 2 + 6 * facts.length)
    file.fill(grey, at + 110, at + 110 + size * size)
  }
  return file
}

/** What a model is shown of a file, and the words around it. */
async function shown(name: string, bytes: Buffer, save: typeof savePrivateUpload = saveUpload) {
  const meta = await save(store, name, undefined, bytes)
  const parts = await attachmentParts(store, meta, SEES)
  const pictures = parts.flatMap((part) =>
    part.type === 'image_url' ? part.image_url.url.split(',')[1] : [],
  )
  return {
    meta,
    pictures: pictures.map((data) => Buffer.from(data, 'base64')),
    words: parts.flatMap((part) => (part.type === 'text' ? part.text : [])).join(),
  }
}

async function colourAt(picture: Buffer, left: number, top: number): Promise<string> {
  const pixel = await sharp(picture).extract({ left, top, width: 1, height: 1 }).raw().toBuffer()
  return pixel.map((part) => Number(part > 127)).join('')
}

test('a photo is shown upright, without the place where it was taken, and small enough for every server', async () => {
  const sideways = (await drawn(3000, 4000)).rotate(-90).withExif(PLACE)
  const photo = await sideways.withMetadata({ orientation: 6 }).jpeg().toBuffer()
  expect((await sharp(photo).metadata()).exif?.includes('Phone')).toBe(true)

  for (const save of [saveUpload, savePrivateUpload]) {
    const { pictures } = await shown('IMG_1.jpg', photo, save)
    const { width, height, exif, orientation } = await sharp(pictures[0]).metadata()
    expect([width, height, exif, orientation]).toEqual([1500, 2000, undefined, undefined])
    expect(await colourAt(pictures[0], 700, 100)).toBe('001')
    expect(await colourAt(pictures[0], 700, 1900)).toBe('100')
  }
})

test.each([
  ['scan', async () => (await drawn(40, 40)).jpeg().toBuffer()],
  ['scan.heic', async () => (await drawn(40, 40)).png().toBuffer()],
  ['new.avif', async () => (await drawn(40, 40)).avif().toBuffer()],
  ['fax.tif', async () => (await drawn(40, 40)).tiff().toBuffer()],
  ['old.bmp', () => bitmap(40, 40)],
])('%s is shown whatever its name says', async (name, make) => {
  const { meta, pictures } = await shown(name, await make())
  expect(meta.kind).toBe('image')
  expect(meta.extractError).toBeUndefined()
  expect(await colourAt(pictures[0], 20, 2)).toBe('001')
  expect(await colourAt(pictures[0], 20, 38)).toBe('100')
})

test('what is see-through is shown on white', async () => {
  const logo = await sharp({ create: { width: 9, height: 9, channels: 4, background: '#0000' } })
    .png()
    .toBuffer()
  const { pictures } = await shown('logo.png', logo)
  expect(await colourAt(pictures[0], 4, 4)).toBe('111')
})

test.each([
  ['white', 'white', '111'],
  ['half white, half black', 'black', '000'],
])('a logo that is %s is shown whole on a darker ground', async (_, colour, end) => {
  const letter = (background: string, left: number) => {
    const input = { create: { width: 30, height: 90, channels: 4 as const, background } }
    return { input, left, top: 0 }
  }
  const ground = sharp({ create: { width: 90, height: 90, channels: 4, background: '#0000' } })
  const logo = await ground
    .composite([letter('white', 0), letter(colour, 60)])
    .png()
    .toBuffer()
  const { pictures } = await shown('logo.png', logo)
  const seen = await Promise.all([10, 45, 75].map((x) => colourAt(pictures[0], x, 45)))
  expect(seen).toEqual(['111', '000', end])
  const middle = await sharp(pictures[0]).extract({ left: 45, top: 45, width: 1, height: 1 }).stats()
  expect(middle.channels[0].mean).toBeGreaterThan(100)
})

test('of a scan every page is shown, but no preview', async () => {
  // The last is a preview.
  const { pictures, words } = await shown('fax.tif', tiff([4, 0], [4, 255], [1, 0]))
  expect(pictures).toHaveLength(2)
  expect([await colourAt(pictures[0], 0, 0), await colourAt(pictures[1], 0, 0)]).toEqual(['000', '111'])
  expect(words).toContain('has 2 pages: here are all')
})

test('a screenshot of a whole page comes in pieces that can be read', async () => {
  const { pictures, words } = await shown('page.png', await (await drawn(1200, 8000)).png().toBuffer())
  const sizes = await Promise.all(pictures.map((picture) => sharp(picture).metadata()))
  expect(sizes.map(({ width, height }) => [width, height])).toEqual([
    [1000, 2000],
    [1000, 2000],
    [1000, 2000],
    [1000, 847],
  ])
  expect(words).toContain('is long: here it is in 4 pieces')
})

test('our own screenshots keep every pixel, since models point at them', async () => {
  const screen = await (await drawn(1920, 1080)).jpeg({ quality: 85 }).toBuffer()
  const { meta, pictures } = await shown('screen.jpg', screen)
  expect(pictures).toEqual([screen])
  expect((await pictureCopy(store, meta.id))?.whole).toBe(screen.toString('base64'))
})

test('a picture that no model can see says so, to the person and the model', async () => {
  const { meta, pictures, words } = await shown('IMG_2.HEIC', Buffer.from('\0\0\0\x18ftypheic\0\0\0\0'))
  expect([meta.kind, pictures]).toEqual(['image', []])
  expect(meta.extractError).toContain("Models can't see this picture")
  expect(words).toContain(meta.extractError)
})

test('a private picture leaves nothing on the disk', async () => {
  const before = await readdir(store.filesDir)
  await shown('a.png', await (await drawn(40, 40)).png().toBuffer(), savePrivateUpload)
  expect(await readdir(store.filesDir)).toEqual(before)
})
