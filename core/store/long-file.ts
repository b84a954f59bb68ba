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

/** `head` are a few more fields. */
export function writeLongFile(
  path: string,
  version: number,
  entries: Iterable<object>,
  signal: AbortSignal,
  head: object = {},
): Promise<void> {
  return writeInPieces(path, pieces({ version, ...head }, entries), signal)
}

/** Replaces the file whole or not at all. One write of a file at a time. */
export async function writeInPieces(
  path: string,
  content: Iterable<string | Uint8Array>,
  signal?: AbortSignal,
): Promise<void> {
  const temporary = temporaryName(path)
  try {
    signal?.throwIfAborted()
    await mkdir(dirname(path), { recursive: true })
    await writeFile(temporary, content, { signal })
    replaceFile(temporary, path)
  } finally {
    await rm(temporary, { force: true })
  }
}

function* pieces(head: object, entries: Iterable<object>) {
  let text = JSON.stringify({ ...head, entries: [] }).slice(0, -END.length)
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
  const { head, entries } = await readLongRecord<T>(path, shape)
  return head?.version === version ? entries : undefined
}

/** `head` is all but the list, and is there also when the list is damaged. */
export async function readLongRecord<T>(
  path: string,
  shape: Shape,
): Promise<{ head?: Record<string, unknown>; entries?: T[] }> {
  const input = createReadStream(path, { encoding: 'utf8', highWaterMark: PIECE })
  const breathe = breather()
  const entries: T[] = []
  let head: Record<string, unknown> | undefined
  try {
    for await (const line of linesOf(input)) {
      if (!head) head = JSON.parse(line + END)
      else if (line === END) return { head, entries }
      else {
        const entry = JSON.parse(line.endsWith(',') ? line.slice(0, -1) : line)
        if (!hasShape(shape, entry)) break
        entries.push(entry as T)
      }
      await breathe()
    }
  } catch {}
  return { head }
}

/** All but the list, without reading that. */
export async function readLongHead(path: string): Promise<Record<string, unknown> | undefined> {
  const input = createReadStream(path, { encoding: 'utf8' })
  try {
    for await (const line of linesOf(input)) return JSON.parse(line + END)
  } catch {}
}

/** Only a line feed ends a line: JSON leaves the other line breaks of Unicode as they are. */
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
