import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { sha256hex } from '../system/hash.ts'

/** Where all that reads a sheet stands. */
const ROOMS = ['.', '../documents', '../../common/written'].map((room) => join(import.meta.dirname, room))

const sources = ROOMS.flatMap((room) =>
  readdirSync(room, { recursive: true, encoding: 'utf8' })
    .filter((name) => name.endsWith('.ts'))
    .sort()
    .map((name) => readFileSync(join(room, name))),
)

/** Another one whenever files may be read in another way. */
export const READING_VERSION = sha256hex(Buffer.concat(sources)).slice(0, 16)
