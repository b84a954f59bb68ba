import { inflateRawSync } from 'node:zlib'
import { StatusError } from '../../common/errors.ts'

const MAX_ENTRY = 256 * 1024 ** 2
const MAX_ARCHIVE = 512 * 1024 ** 2

const LOCAL_HEADER = 0x04034b50
const CENTRAL_HEADER = 0x02014b50
const END_RECORD = Buffer.from('PK\x05\x06', 'latin1')
const END_RECORD_SIZE = 22
const DEFLATED = 8

const unreadable = () => new StatusError(400, 'that file could not be read.')

/** The entries of an Office file by name, unpacked. Fails past the limits on what an archive may unpack to. */
export function readZip(bytes: Uint8Array): Map<string, Buffer> {
  const file = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const end = file.length < END_RECORD_SIZE ? -1 : file.lastIndexOf(END_RECORD, file.length - END_RECORD_SIZE)
  if (end < 0 || file.readUInt32LE(0) !== LOCAL_HEADER)
    throw new StatusError(400, 'that file is not a valid Office file.')

  const entries = new Map<string, Buffer>()
  let unpacked = 0
  let at = file.readUInt32LE(end + 16)
  try {
    for (let left = file.readUInt16LE(end + 10); left && file.readUInt32LE(at) === CENTRAL_HEADER; left--) {
      const nameLength = file.readUInt16LE(at + 28)
      const name = file.toString('utf8', at + 46, at + 46 + nameLength)
      const local = file.readUInt32LE(at + 42)
      const start = local + 30 + file.readUInt16LE(local + 26) + file.readUInt16LE(local + 28)
      const packed = file.subarray(start, start + file.readUInt32LE(at + 20))
      const data =
        file.readUInt16LE(at + 10) === DEFLATED
          ? inflateRawSync(packed, { maxOutputLength: Math.min(MAX_ENTRY, MAX_ARCHIVE - unpacked) })
          : packed
      unpacked += data.length
      if (unpacked > MAX_ARCHIVE) throw unreadable()
      entries.set(name, data)
      at += 46 + nameLength + file.readUInt16LE(at + 30) + file.readUInt16LE(at + 32)
    }
  } catch {
    throw unreadable()
  }
  return entries
}
