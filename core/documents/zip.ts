import { inflateRawSync } from 'node:zlib'
import { StatusError } from '../../common/errors.ts'

const MAX_ENTRY = 256 * 1024 ** 2
const MAX_ARCHIVE = 512 * 1024 ** 2

const LOCAL_HEADER = 0x04034b50
const CENTRAL_HEADER = 0x02014b50
const CENTRAL_HEADER_SIZE = 46
const LOCAL_HEADER_SIZE = 30
const END_RECORD = Buffer.from('PK\x05\x06', 'latin1')
const END_RECORD_SIZE = 22
/** Archives with 64-bit sizes write this in the usual field. */
const SIZE_ELSEWHERE = 0xffffffff
const STORED = 0
const DEFLATED = 8

/** The files inside an Office file, by name. */
export type Parts = Map<string, Buffer>

interface Entry {
  name: string
  method: number
  /** What it claims to unpack to. */
  size: number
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

/** The same for the sheet analysis, which reads what it can: a damaged entry is empty. */
export function readZipEntries(bytes: Uint8Array): Parts {
  const file = asBuffer(bytes)
  const end = endOf(file)
  if (end < 0) throw new Error('Not a valid XLSX file (zip end not found).')
  return unpack(file, end, () => Buffer.alloc(0))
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

function contentOf({ method, size, packed }: Entry, maxOutputLength: number): Buffer | undefined {
  if (size > maxOutputLength && size !== SIZE_ELSEWHERE) throw tooLarge()
  if (method === STORED || packed?.length === 0) return packed
  try {
    return packed && method === DEFLATED ? inflateRawSync(packed, { maxOutputLength }) : undefined
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ERR_BUFFER_TOO_LARGE') throw tooLarge()
  }
}

/** Walks the directory at the end of the archive, which alone knows the sizes for sure. */
function* entries(file: Buffer, end: number): Generator<Entry> {
  const holds = (at: number, size: number, signature: number) =>
    at + size <= file.length && file.readUInt32LE(at) === signature
  let at = file.readUInt32LE(end + 16)
  for (
    let left = file.readUInt16LE(end + 10);
    left && holds(at, CENTRAL_HEADER_SIZE, CENTRAL_HEADER);
    left--
  ) {
    const nameEnd = at + CENTRAL_HEADER_SIZE + file.readUInt16LE(at + 28)
    const name = file.toString('utf8', at + CENTRAL_HEADER_SIZE, nameEnd)
    const entry: Entry = { name, method: file.readUInt16LE(at + 10), size: file.readUInt32LE(at + 24) }
    const local = file.readUInt32LE(at + 42)
    if (holds(local, LOCAL_HEADER_SIZE, LOCAL_HEADER)) {
      const start = local + LOCAL_HEADER_SIZE + file.readUInt16LE(local + 26) + file.readUInt16LE(local + 28)
      entry.packed = file.subarray(start, start + file.readUInt32LE(at + 20))
    }
    yield entry
    at = nameEnd + file.readUInt16LE(at + 30) + file.readUInt16LE(at + 32)
  }
}
