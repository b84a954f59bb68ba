import { basename, join } from 'node:path'
import { isSecretFile } from '../../common/secret-files.ts'
import { folded } from '../../common/words.ts'
import { config } from '../config.ts'
import { PC_SKIP_DIRS } from '../pc/paths.ts'
import { entryOf, isWithin } from './names.ts'
import { type FileFilter, fitting } from './ranking.ts'
import { namesIn } from './reader-tasks.ts'

const MAX_MATCHES = 500

interface Walk extends FileFilter {
  base: string
  query: string
  excludes: ReadonlySet<string>
  signal: AbortSignal
}

/**
 * For while there is no list: the files whose names contain the query's first word, as far as time allows. Those with
 * more of its words come first.
 */
export async function walkLive({ base, query, excludes, signal, ...filter }: Walk): Promise<string[]> {
  const [word, ...others] = folded(query.trim()).split(/\s+/)
  const fits = fitting(filter)
  const end = Date.now() + config.searchTime
  const matches: string[] = []

  async function walk(folder: string): Promise<void> {
    signal.throwIfAborted()
    for (const { name, type } of (await namesIn(folder, false)) ?? []) {
      if (matches.length >= MAX_MATCHES || Date.now() > end) return
      const isEntered = type === 'folder' && !name.startsWith('.') && !PC_SKIP_DIRS.has(name)
      if (!isEntered && !(type === 'file' && folded(name).includes(word))) continue
      const path = join(folder, name)
      if (isSecretFile(name) || excludes.has(path)) continue
      if (isEntered) await walk(path)
      else if (fits(entryOf(path, name))) matches.push(path)
    }
  }

  const isClosed = isSecretFile(base) || [...excludes].some((path) => isWithin(base, path))
  if (!isClosed) await walk(base)
  const held = (path: string) => others.filter((other) => folded(basename(path)).includes(other)).length
  return matches.sort((one, other) => held(other) - held(one))
}
