import { inflateRawSync } from 'node:zlib'
import { StatusError } from '../../common/errors.ts'
import type { PackedEntry } from '../system/zip-writer.ts'

const MAX_ENTRY = 256 * 1024 ** 2
const MAX_ARCHIVE = 512 * 1024 ** 2

const LOCAL_HEADER = 0x04034b50
const CENTRAL_HEADER = 0x02014b50
const CENTRAL_HEADER_SIZE = 46
const LOCAL_HEADER_SIZE = 30
const END_RECORD = Buffer.from('PK\x05\x06', 'latin1')
const END_RECORD_SIZE = 22
/** Archives with 64-bit sizes write this in the usual field, and the size behind the name. */
const SIZE_ELSEWHERE = 0xffffffff
const LONG_SIZES = 1
const STORED = 0
const DEFLATED = 8

/** The files inside an Office file, by name. */
export type Parts = Map<string, Buffer>

interface ZipEntry extends Omit<PackedEntry, 'packed'> {
  /** With slashes and from the root, whatever the writer made of it. */
  name: string
  /** Absent when the archive points at something that is no entry. */
  packed?: Buffer
}

export const unreadable = () => new StatusError(400, 'that file could not be read.')

/** The entries of an Office file, unpacked. Fails on a damaged one, and past the limits of what it may unpack to. */
export function readZip(bytes: Uint8Array): Parts {
  const file = asBuffer(bytes)
  const end = endOf(file)
  if (end < 0 || file.readUInt32LE(0) !== LOCAL_HEADER)
    throw new StatusError(400, 'that file is not a valid Office file.')
  try {
    return unpack(file, end, () => {
      throw unreadable()
    })
  } catch {
    throw unreadable()
  }
}

/** Unpacks a workbook for the sheet analysis, which reads what it can: a damaged entry is empty. */
export function readZipEntries(bytes: Uint8Array): Parts {
  const file = asBuffer(bytes)
  const end = endOf(file)
  if (end < 0) throw new Error('Not a valid XLSX file (zip end not found).')
  return unpack(file, end, () => Buffer.alloc(0))
}

/** What lies in an archive, still packed; nothing in what is no whole one. */
export function* zipEntries(bytes: Uint8Array): Generator<ZipEntry> {
  const file = asBuffer(bytes)
  const end = endOf(file)
  if (end >= 0) yield* entries(file, end)
}

const asBuffer = (bytes: Uint8Array) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)

const endOf = (file: Buffer) =>
  file.length < END_RECORD_SIZE ? -1 : file.lastIndexOf(END_RECORD, file.length - END_RECORD_SIZE)

const tooLarge = () => new Error(`the file unpacks to more than ${MAX_ENTRY / 1024 ** 2} MB`)

function unpack(file: Buffer, end: number, damaged: () => Buffer): Parts {
  const parts: Parts = new Map()
  let room = MAX_ARCHIVE
  for (const entry of entries(file, end)) {
    const data = contentOf(entry, Math.min(MAX_ENTRY, room)) ?? damaged()
    room -= data.length
    if (room <= 0) throw tooLarge()
    parts.set(entry.name, data)
  }
  return parts
}

function contentOf({ method, size, packed }: ZipEntry, maxOutputLength: number): Buffer | undefined {
  if (size > maxOutputLength) throw tooLarge()
  if (method === STORED || packed?.length === 0) return packed
  // A picture that is packed in another way keeps nobody from reading the text.
  if (method !== DEFLATED) return Buffer.alloc(0)
  try {
    return packed && inflateRawSync(packed, { maxOutputLength })
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ERR_BUFFER_TOO_LARGE') throw tooLarge()
  }
}

/** Walks the directory at the end of the archive, which alone knows the sizes for sure. */
function* entries(file: Buffer, end: number): Generator<ZipEntry> {
  const holds = (at: number, size: number, signature: number) =>
    at + size <= file.length && file.readUInt32LE(at) === signature
  let at = file.readUInt32LE(end + 16)
  for (
    let left = file.readUInt16LE(end + 10);
    left && holds(at, CENTRAL_HEADER_SIZE, CENTRAL_HEADER);
    left--
  ) {
    const nameEnd = at + CENTRAL_HEADER_SIZE + file.readUInt16LE(at + 28)
    const extraEnd = nameEnd + file.readUInt16LE(at + 30)
    const [size, packedSize, local] = wholeSizes(
      [file.readUInt32LE(at + 24), file.readUInt32LE(at + 20), file.readUInt32LE(at + 42)],
      file.subarray(nameEnd, extraEnd),
    )
    const storedName = file.subarray(at + CENTRAL_HEADER_SIZE, nameEnd)
    const entry: ZipEntry = {
      name: storedName.toString().replaceAll('\\', '/').replace(/^\//, ''),
      storedName,
      flags: file.readUInt16LE(at + 8),
      method: file.readUInt16LE(at + 10),
      changed: file.readUInt32LE(at + 12),
      checksum: file.readUInt32LE(at + 16),
      size,
      attributes: file.readUInt32LE(at + 38),
    }
    if (holds(local, LOCAL_HEADER_SIZE, LOCAL_HEADER)) {
      const start = local + LOCAL_HEADER_SIZE + file.readUInt16LE(local + 26) + file.readUInt16LE(local + 28)
      entry.packed = file.subarray(start, start + packedSize)
    }
    yield entry
    at = extraEnd + file.readUInt16LE(at + 32)
  }
}

/** `extra` holds, in this order, those of the sizes that are written elsewhere. */
function wholeSizes(sizes: number[], extra: Buffer): number[] {
  let field = 0
  while (field + 4 <= extra.length && extra.readUInt16LE(field) !== LONG_SIZES)
    field += 4 + extra.readUInt16LE(field + 2)
  let at = field + 4
  return sizes.map((size) => {
    if (size !== SIZE_ELSEWHERE || at + 8 > extra.length) return size
    at += 8
    return Number(extra.readBigUInt64LE(at - 8))
  })
}
