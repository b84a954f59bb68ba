import { closeSync, constants, fstatSync, openSync, readSync } from 'node:fs'

/** Where a named pipe has taken the file's place, opening it must not wait for a writer. */
const FLAGS = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)

/**
 * The content of a regular file; nothing when it is longer than `max` bytes. For workers only: it blocks.
 *
 * The size alone tells too little: files of the system (/proc) have none, and some of them never end.
 */
export function readRegularFile(path: string, max: number): Buffer | undefined {
  const file = openSync(path, FLAGS)
  try {
    const info = fstatSync(file)
    if (!info.isFile()) throw new Error(`${path} is not a regular file.`)
    if (info.size > max) return
    const bytes = Buffer.allocUnsafe((info.size || max) + 1)
    let length = 0
    for (let read = 1; read && length < bytes.length; length += read) read = readSync(file, bytes, length, bytes.length - length, null)
    return length > max ? undefined : bytes.subarray(0, length)
  } finally {
    closeSync(file)
  }
}
