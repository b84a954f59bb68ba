import { crc32 } from 'node:zlib'

interface ZipFile {
  /** The path in the archive, with "/" between folders. */
  name: string
  /** A text is written as UTF-8. */
  data: string | Uint8Array
}

/** A file as it lies in an archive. */
export interface PackedEntry {
  storedName: Uint8Array
  flags: number
  method: number
  /** The time and day of its last change, as archives write them. */
  changed: number
  checksum: number
  /** What it claims to unpack to. */
  size: number
  attributes: number
  packed: Uint8Array
}

const LOCAL_HEADER = 0x04034b50
const CENTRAL_HEADER = 0x02014b50
const END_RECORD = 0x06054b50
const VERSION = 20
/** The flag of an entry that tells its sizes only behind its content. */
const SIZES_FOLLOW = 0x0008
const UTF8_NAMES = 0x0800
const STORED = 0
/** 1 January 1980, the first day that the format knows. With no clock in it, equal entries give equal bytes. */
const FIRST_DAY = 0x00210000
/** Given form of a site's archive. */
const NO_DAY = 0

/** An archive whose entries are stored, not compressed: the container of Word, Excel and PowerPoint files. */
export const makeZip = (files: ZipFile[]): Buffer => archiveOf(files.map((file) => stored(file)))

/** An archive of a site's files. */
export const createZip = (files: { path: string; content: ZipFile['data'] }[]): Buffer =>
  archiveOf(files.map(({ path, content }) => ({ ...stored({ name: path, data: content }), changed: NO_DAY })))

/** What is the same for each new entry, however its content is packed. */
export const newEntry = (name: string) => ({
  storedName: Buffer.from(name),
  flags: UTF8_NAMES,
  changed: FIRST_DAY,
  attributes: 0,
})

function stored({ name, data }: ZipFile): PackedEntry {
  const packed = typeof data === 'string' ? Buffer.from(data) : data
  return { ...newEntry(name), method: STORED, checksum: crc32(packed), size: packed.length, packed }
}

/** Fails with a `RangeError` beyond what the fields hold: 65,535 entries, or 4 GiB. */
export function archiveOf(entries: PackedEntry[]): Buffer {
  const sections: Uint8Array[] = []
  const directory: Uint8Array[] = []
  let offset = 0
  for (const { storedName, packed, ...entry } of entries) {
    // Both headers tell how and when a file was packed, its checksum and sizes, its name's length, no extras.
    const facts = [
      shorts(VERSION, entry.flags & ~SIZES_FOLLOW, entry.method),
      longs(entry.changed, entry.checksum, packed.length, entry.size),
      shorts(storedName.length, 0),
    ]
    const section = [longs(LOCAL_HEADER), ...facts, storedName, packed]
    // No comment, the first disk, no attributes of the content.
    const rest = [shorts(0, 0, 0), longs(entry.attributes, offset)]
    directory.push(longs(CENTRAL_HEADER), shorts(VERSION), ...facts, ...rest, storedName)
    sections.push(...section)
    offset += sizeOf(section)
  }
  const count = entries.length
  const end = [longs(END_RECORD), shorts(0, 0, count, count), longs(sizeOf(directory), offset), shorts(0)]
  return Buffer.concat([...sections, ...directory, ...end])
}

const sizeOf = (pieces: Uint8Array[]) => pieces.reduce((sum, piece) => sum + piece.length, 0)

const shorts = (...values: number[]) => littleEndian(values, 2)
const longs = (...values: number[]) => littleEndian(values, 4)

function littleEndian(values: number[], width: number): Buffer {
  const bytes = Buffer.alloc(values.length * width)
  for (const [index, value] of values.entries()) bytes.writeUIntLE(value, index * width, width)
  return bytes
}
