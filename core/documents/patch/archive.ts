import { crc32, deflateRawSync } from 'node:zlib'
import { archiveOf, newEntry, type PackedEntry } from '../../system/zip-writer.ts'
import { unreadable, zipEntries } from '../zip.ts'

const DEFLATED = 8

/**
 * The archive with other content in these entries, and without those that have none. All others are copied as they
 * are packed. New names come last.
 */
export function withEntries(bytes: Uint8Array, changes: Map<string, Buffer | undefined>): Buffer {
  const left = new Map(changes)
  const entries: PackedEntry[] = []
  for (const entry of zipEntries(bytes)) {
    const { name, packed } = entry
    if (!packed) throw unreadable()
    const content = left.get(name)
    if (!changes.has(name)) entries.push({ ...entry, packed })
    else if (content) entries.push({ ...entry, ...pack(content) })
    left.delete(name)
  }
  for (const [name, content] of left) if (content) entries.push({ ...newEntry(name), ...pack(content) })
  return archiveOf(entries)
}

const pack = (content: Buffer) => ({
  method: DEFLATED,
  checksum: crc32(content),
  size: content.length,
  packed: deflateRawSync(content),
})
