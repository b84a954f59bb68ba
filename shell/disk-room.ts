import { readdirSync, statfsSync } from 'node:fs'

/** Bytes. With less, the web engine cannot make its profile, and no window comes. */
const LEAST_ROOM = 10 * 1024 * 1024

export function isDiskFull(dataDir: string): boolean {
  try {
    const { blocks, bavail, bsize } = statfsSync(dataDir)
    // Some file systems tell no sizes at all.
    return blocks > 0 && bavail * bsize < LEAST_ROOM
  } catch {
    return false
  }
}

/** A later start is tried on a full disk too: there is something to read, and to delete. */
export function assertRoomForFirstStart(dataDir: string): void {
  const isFirst = readdirSync(dataDir).every((name) => name.startsWith('instance.'))
  if (isFirst && isDiskFull(dataDir)) throw new Error('There is no room for its data.')
}
