import { closeSync, constants, fstatSync, openSync, readSync, type Stats, statSync } from 'node:fs'

/** Where a named pipe has taken the file's place, opening it must not wait for a writer. */
const FLAGS = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)
const FIRST_READ = 64 * 1024

/** Pipes and devices may have no end, and some do something as soon as they are opened. */
export function assertRegular(path: string, info: Stats): void {
  if (!info.isFile()) throw new Error(`${path} is not a regular file.`)
}

/**
 * The content of a regular file; nothing when it is longer than `max` bytes. For workers only: it blocks.
 *
 * The size alone tells too little: files of the system (/proc) have none, others grow meanwhile.
 */
export function readRegularFile(path: string, max: number): Buffer | undefined {
  assertRegular(path, statSync(path))
  const file = openSync(path, FLAGS)
  try {
    const info = fstatSync(file)
    assertRegular(path, info)
    if (info.size > max) return
    let bytes = Buffer.allocUnsafe(info.size ? info.size + 1 : FIRST_READ)
    let length = 0
    for (;;) {
      const read = readSync(file, bytes, length, bytes.length - length, null)
      length += read
      if (length > max) return
      if (!read) return bytes.subarray(0, length)
      if (length === bytes.length) bytes = Buffer.concat([bytes], 2 * length)
    }
  } finally {
    closeSync(file)
  }
}
