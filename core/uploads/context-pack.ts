import { lstat, readdir, readFile, stat } from 'node:fs/promises'
import { basename, join, resolve } from 'node:path'
import { extensionOf, type FileMeta, isSkippedFolder } from '../../common/files.ts'
import { isLeftOut } from '../../common/secret-files.ts'
import { isClosedIn } from '../store/closed-file.ts'
import type { Store } from '../store/store.ts'
import { decodeText, isBinary } from '../system/text-bytes.ts'
import { TEXT_EXT } from './text-extensions.ts'
import { savePrivateUpload, saveUpload } from './uploads.ts'

/** Sized to a window of a million tokens. */
const MAX_CHARACTERS = 2_400_000
const MAX_DEPTH = 12
const MAX_FILE_BYTES = 1_500_000
/** Of the files that are left out. The paths of a large folder alone would fill the window. */
const MOST_NAMED = 500

const DOCUMENTS = /readme|handoff|claude\.md|contributing|architecture|docs?[\\/]/i
const TESTS = /test|spec|fixture|mock/i

interface PackOptions {
  maxChars?: number
  name?: string
  isPrivate?: boolean
  signal?: AbortSignal
}

/** Packs the texts of whole folders into one upload, for work that needs a codebase in its context. */
export async function packPaths(
  store: Store,
  paths: string[],
  { maxChars = MAX_CHARACTERS, name = 'context-pack.txt', isPrivate = false, signal }: PackOptions = {},
): Promise<{ meta: FileMeta; included: number; skipped: number; chars: number }> {
  const found: string[] = []
  for (const path of paths) await collect(resolve(path), 0, found)
  const files = [...new Set(found)].sort((a, b) => rank(a) - rank(b) || a.localeCompare(b))

  const included: string[] = []
  const leftOut: string[] = []
  const texts: string[] = []
  let chars = 0
  for (const file of files) {
    signal?.throwIfAborted()
    if (await isClosedIn(store.dir, file)) continue
    const bytes = await readFile(file).catch(() => undefined)
    if (!bytes || isBinary(bytes)) continue
    const text = decodeText(bytes).replace(/(?<![ \t])[ \t]+(?=\r?\n)/g, '')
    if (chars + text.length > maxChars) {
      leftOut.push(file)
      continue
    }
    included.push(file)
    texts.push(`\n\n===== FILE: ${file} =====\n${text}`)
    // Its path stands in the list above the texts, too.
    chars += texts.at(-1)!.length + file.length + 1
  }

  const pack = [header(paths, included, leftOut), ...texts].join('')
  const meta = await (isPrivate ? savePrivateUpload : saveUpload)(
    store,
    name,
    'text/plain',
    Buffer.from(pack),
  )
  return { meta, included: included.length, skipped: leftOut.length, chars: pack.length }
}

function header(paths: string[], included: string[], leftOut: string[]): string {
  const missing = leftOut.length ? `; ${leftOut.length} left out to fit the 1M-token window` : ''
  const lines = [
    `CONTEXT PACK from ${paths.join(', ')}`,
    `${included.length} files included${missing}. Dependencies, build output, lockfiles, binaries and secret files are never included.`,
    '',
    'FILES',
    ...included,
  ]
  if (leftOut.length)
    lines.push('', 'LEFT OUT (ask for them by path if needed)', ...leftOut.slice(0, MOST_NAMED))
  if (leftOut.length > MOST_NAMED) lines.push(`and ${leftOut.length - MOST_NAMED} more`)
  return lines.join('\n')
}

async function collect(path: string, depth: number, found: string[]): Promise<void> {
  // Links inside a folder are not followed: they may lead round in circles.
  const info = await (depth ? lstat : stat)(path).catch(() => undefined)
  if (info?.isFile()) {
    if (isWanted(path) && (!depth || info.size <= MAX_FILE_BYTES)) found.push(path)
    return
  }
  if (!info?.isDirectory() || depth > MAX_DEPTH) return
  if (depth && isSkippedFolder(basename(path))) return
  for (const name of await readdir(path).catch(() => [])) await collect(join(path, name), depth + 1, found)
}

const isWanted = (path: string) => TEXT_EXT.has(extensionOf(basename(path))) && !isLeftOut(path)

function rank(path: string): number {
  if (DOCUMENTS.test(path)) return 0
  return TESTS.test(path) ? 2 : 1
}
