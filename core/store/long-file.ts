/**
 * A list of many megabytes that can be made again from other files, such as an index. It is JSON with one
 * record to a line, so that it is written and read piece by piece while the program goes on.
 */
import { createReadStream } from 'node:fs'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { hasShape, type Shape } from '../../common/shape.ts'
import { breather } from '../system/breather.ts'
import { replaceFile, temporaryName } from './json.ts'

/** Characters that go to the disk together. */
const PIECE = 256 * 1024
const END = ']}'

const beginning = (version: number) => `{"version":${version},"entries":[`

/** Replaces the file whole or not at all. One write of a file at a time. */
export async function writeLongFile(
  path: string,
  version: number,
  entries: Iterable<object>,
  signal: AbortSignal,
): Promise<void> {
  const temporary = temporaryName(path)
  try {
    signal.throwIfAborted()
    await mkdir(dirname(path), { recursive: true })
    await writeFile(temporary, pieces(version, entries), { signal })
    replaceFile(temporary, path)
  } finally {
    await rm(temporary, { force: true })
  }
}

function* pieces(version: number, entries: Iterable<object>) {
  let text = beginning(version)
  let separator = '\n'
  for (const entry of entries) {
    text += separator + JSON.stringify(entry)
    separator = ',\n'
    if (text.length < PIECE) continue
    yield text
    text = ''
  }
  yield `${text}\n${END}`
}

/** Nothing when the file is missing, of another version, or damaged anywhere. */
export async function readLongFile<T>(path: string, version: number, shape: Shape): Promise<T[] | undefined> {
  const input = createReadStream(path, { encoding: 'utf8', highWaterMark: PIECE })
  const breathe = breather()
  let entries: T[] | undefined
  try {
    for await (const line of linesOf(input)) {
      if (line === END) return entries
      if (entries) {
        const entry = JSON.parse(line.endsWith(',') ? line.slice(0, -1) : line)
        if (!hasShape(shape, entry)) return
        entries.push(entry as T)
      } else if (line === beginning(version)) entries = []
      else return
      await breathe()
    }
  } catch {}
}

/** Only a line feed ends one: JSON leaves the other line breaks of Unicode as they are. */
async function* linesOf(input: AsyncIterable<string>) {
  let rest = ''
  for await (const text of input) {
    const lines = text.split('\n')
    lines[0] = rest + lines[0]
    rest = lines.pop()!
    yield* lines
  }
  yield rest
}
