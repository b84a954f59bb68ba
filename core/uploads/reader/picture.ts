import { readFile } from 'node:fs/promises'
import sharp, { type Metadata, type Sharp } from 'sharp'
import { isBitmap, readBitmap } from '../bitmap.ts'

/** Pixels. Services scale down what is longer, and refuse it in a long chat. */
const LONGEST = 2000
/** A screenshot of a whole page keeps a width at which it can be read, and is shown in pieces. */
const LONG = { ratio: 3, width: 1000, pieces: 8, overlap: 60 }
/** With all colours: thin red marks and coloured letters would fade. */
const AS_JPEG = { quality: 85, chromaSubsampling: '4:4:4' }
/** Behind a picture of which something would be lost on white. Black and white are both seen on it. */
const BEHIND_WHITE = '#777'
/** Pixels, and parts of 255. */
const SAMPLE = 100
const FAINT = 64
const NEARLY_WHITE = 225
/** Where less of the outline is white, it is only the trace of a careless export. */
const LOST_SHARE = 0.1
/** Bytes of a picture of that size, at most. */
const USUAL_SIZE = 1_500_000

/** Of a scan or a fax; a model needs to see them all to read it. */
const MOST_PAGES = 20

/** JPEG files in Base64, as all who take them send them. */
export interface PictureCopy {
  whole: string
  /** Of a long picture, from its beginning to its end; of a scan, its pages. */
  pieces?: string[]
  /** How many pages the scan has. */
  pages?: number
  /** The file itself can be shown as it is. */
  isFile?: boolean
}

interface Size {
  width: number
  height: number
}

/**
 * A picture, given as its path or its bytes, as a person sees it: upright, on a ground on which all of it shows,
 * and nothing but the picture. What a phone writes beside it says where it was taken.
 */
export default async function picture(source: string | Uint8Array): Promise<PictureCopy> {
  const bytes = typeof source === 'string' ? await readFile(source) : Buffer.from(source)
  const facts = await opened(bytes).metadata()
  if (isReady(facts, bytes)) return { whole: bytes.toString('base64'), isFile: true }
  if (facts.format === 'tiff' && (facts.pages ?? 1) > 1) return scan(bytes, facts)
  return copyOf(() => opened(bytes), facts)
}

async function copyOf(open: () => Sharp, facts: Metadata): Promise<PictureCopy> {
  const size = facts.autoOrient
  const isLong = Math.max(size.width, size.height) > LONG.ratio * Math.min(size.width, size.height)
  const box = isLong ? longBox(size) : { width: LONGEST, height: LONGEST }
  const { data, info } = await open()
    .autoOrient()
    .resize({ ...box, fit: 'inside', withoutEnlargement: true })
    .flatten({ background: facts.hasAlpha && (await isLostOnWhite(open())) ? BEHIND_WHITE : 'white' })
    .toColourspace('srgb')
    .jpeg(AS_JPEG)
    .toBuffer({ resolveWithObject: true })
  const copy: PictureCopy = { whole: data.toString('base64') }
  if (Math.max(info.width, info.height) > LONGEST) copy.pieces = await cut(data, info)
  return copy
}

/** The pages of a TIFF. A smaller picture among them is only a preview of one. */
async function scan(bytes: Buffer, { pages = 1, width }: Metadata): Promise<PictureCopy> {
  const copies: PictureCopy[] = []
  let count = 0
  for (let page = 0; page < pages; page++) {
    const facts = await opened(bytes, page).metadata()
    if (facts.width < width / 2) continue
    count++
    if (copies.length < MOST_PAGES) copies.push(await copyOf(() => opened(bytes, page), facts))
  }
  const [first] = copies
  return copies.length > 1
    ? { whole: first.whole, pieces: copies.map(({ whole }) => whole), pages: count }
    : first
}

/** Whether white parts lie right on the see-through ground, as the words of a logo for dark pages. */
async function isLostOnWhite(picture: Sharp): Promise<boolean> {
  const small = picture.resize(SAMPLE, SAMPLE, { fit: 'inside' }).toColourspace('srgb').ensureAlpha()
  const { data, info } = await small.raw().toBuffer({ resolveWithObject: true })
  const { width, height } = info
  const isSeen = (x: number, y: number) => data[(y * width + x) * info.channels + 3] >= FAINT
  const isGround = (x: number, y: number) => x >= 0 && y >= 0 && x < width && y < height && !isSeen(x, y)
  let outline = 0
  let white = 0
  for (let y = 0; y < height; y++)
    for (let x = 0; x < width; x++) {
      const touches = isGround(x - 1, y) || isGround(x + 1, y) || isGround(x, y - 1) || isGround(x, y + 1)
      if (!touches || !isSeen(x, y)) continue
      const at = (y * width + x) * info.channels
      outline++
      if (Math.min(...data.subarray(at, at + 3)) >= NEARLY_WHITE) white++
    }
  return white > outline * LOST_SHARE
}

function opened(bytes: Buffer, page = 0): Sharp {
  if (!isBitmap(bytes)) return sharp(bytes, { failOn: 'none', page })
  const { data, ...size } = readBitmap(bytes)
  return sharp(data, { raw: { ...size, channels: 3 } })
}

/** Our own screenshots are: models point at their pixels, so they stay as they are. */
const isReady = ({ format, space, width, height, exif, xmp, iptc, icc, comments }: Metadata, bytes: Buffer) =>
  format === 'jpeg' &&
  space === 'srgb' &&
  Math.max(width, height) <= LONGEST &&
  bytes.length <= USUAL_SIZE &&
  !(exif || xmp || iptc || icc || comments?.length)

function longBox({ width, height }: Size): Size {
  const most = LONGEST * LONG.pieces
  return width > height ? { width: most, height: LONG.width } : { width: LONG.width, height: most }
}

/** Neighbours share a strip, so that no line of text is only there in halves. */
function cut(whole: Buffer, { width, height }: Size): Promise<string[]> {
  const isWide = width > height
  const length = Math.max(width, height)
  const pieces: Promise<Buffer>[] = []
  for (let start = 0; start < length - LONG.overlap; start += LONGEST - LONG.overlap) {
    const size = Math.min(LONGEST, length - start)
    const place = isWide
      ? { left: start, top: 0, width: size, height }
      : { left: 0, top: start, width, height: size }
    pieces.push(sharp(whole).extract(place).jpeg(AS_JPEG).toBuffer())
  }
  return Promise.all(pieces.map(async (piece) => (await piece).toString('base64')))
}
