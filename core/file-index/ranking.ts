import { dirname } from 'node:path'
import type { FileIndexEntry, FileIndexHit } from '../../common/file-index.ts'
import { clamp, oneDecimal } from '../../common/numbers.ts'
import { DAY } from '../../common/time.ts'
import { folded } from '../../common/words.ts'
import { breather } from '../system/breather.ts'
import { fuzzyScorer } from './fuzzy-score.ts'
import { isWithin } from './names.ts'

const LIMIT = { usual: 50, most: 200 }
/** No name is longer. */
const QUERY_LENGTH = 255
/** Up to here a name only happens to share letters with the query; one with two typos has a little more. */
const NO_MATCH = 28
const PIN_POINTS = 15
/** What a file of this program loses: "letters.ts" would come before the person's "Letter to the school". */
const PROGRAM_POINTS = 300
/** What a file gains that changed less than so many days ago. */
const RECENCY = [
  { days: 1, points: 12 },
  { days: 7, points: 8 },
  { days: 30, points: 4 },
  { days: 180, points: 1 },
]
/** Entries between two looks at the clock. */
const SLICE = 500

/** What is empty, 0 or no number filters nothing. */
export interface FileFilter {
  kind?: string | null
  /** A piece of the path, in any case. */
  root?: string | null
  /** The oldest time of change. */
  since?: number
  limit?: number
  /** The folder of this program, whose files are seldom meant. */
  program?: string
}

interface Ranked {
  entry: FileIndexEntry
  weight: number
  score?: number
}

/** The best names first. A recent file, and one whose path contains a pin, ranks higher. */
export function searchEntries(
  entries: FileIndexEntry[],
  query: string,
  filter: FileFilter & { pins?: string[] },
): Promise<FileIndexHit[]> {
  const wanted = folded(query.trim()).slice(0, QUERY_LENGTH)
  const scoreOf = wanted ? fuzzyScorer(wanted) : () => 0
  const pins = (filter.pins ?? []).filter(Boolean).map((pin) => pin.toLowerCase())
  const now = Date.now()
  return best(entries, filter, (entry) => {
    const score = scoreOf(entry.lower)
    if (wanted && score <= NO_MATCH) return
    const recency = RECENCY.find(({ days }) => now - entry.mtime < days * DAY)?.points ?? 0
    const isPinned = pins.some((pin) => entry.path.toLowerCase().includes(pin))
    const weight = score + recency + (isPinned ? PIN_POINTS : 0) - programPoints(entry, filter)
    return { entry, score, weight }
  })
}

/** The newest first. Folders only when asked for: they change with everything in them, and would always lead. */
export const recentEntries = (entries: FileIndexEntry[], filter: FileFilter): Promise<FileIndexHit[]> =>
  best(entries, filter, (entry) =>
    entry.kind === 'folder' && filter.kind !== 'folder'
      ? undefined
      : { entry, weight: -programPoints(entry, filter) },
  )

const programPoints = ({ path }: FileIndexEntry, { program }: FileFilter) =>
  program && isWithin(path, program) ? PROGRAM_POINTS : 0

export function fitting({ kind, root, since }: FileFilter): (entry: FileIndexEntry) => boolean {
  const piece = root?.trim().toLowerCase()
  return (entry) =>
    (!kind || kind === 'all' || entry.kind === kind) &&
    (!since || entry.mtime >= since) &&
    (!piece || entry.path.toLowerCase().includes(piece))
}

const byRank = (a: Ranked, b: Ranked) =>
  b.weight - a.weight || b.entry.mtime - a.entry.mtime || a.entry.path.localeCompare(b.entry.path)

/** Keeps no more than it will answer, so that nothing long is ever sorted. */
async function best(
  entries: FileIndexEntry[],
  filter: FileFilter,
  rank: (entry: FileIndexEntry) => Ranked | undefined,
): Promise<FileIndexHit[]> {
  const limit = clamp(Math.trunc(filter.limit || LIMIT.usual), 1, LIMIT.most)
  const fits = fitting(filter)
  const breathe = breather()
  let kept: Ranked[] = []
  for (let from = 0; from < entries.length; from += SLICE) {
    const last: Ranked | undefined = kept[limit - 1]
    for (const entry of entries.slice(from, from + SLICE)) {
      const ranked = fits(entry) && rank(entry)
      if (ranked && (!last || byRank(ranked, last) < 0)) kept.push(ranked)
    }
    kept = kept.sort(byRank).slice(0, limit)
    await breathe()
  }
  return kept.map(({ entry, score }) => ({
    ...entry,
    folder: dirname(entry.path),
    ...(score !== undefined && { score: oneDecimal(score) }),
  }))
}
