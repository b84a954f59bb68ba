import type { LibrarySource } from '../../common/chats/messages.ts'
import { breather } from '../system/breather.ts'
import { type LibraryChunk, tokenize, wordCode } from './chunks.ts'
import type { LibraryFile } from './index-file.ts'
import type { Library } from './library.ts'

/** Of a pasted book, the beginning says enough. In characters. */
const MAX_QUERY = 50_000
const SIEVE = 0xffff

export interface Ranking {
  sources: LibrarySource[]
  /** How much each word of the query counts: the rarer, the more. */
  weights: Map<string, number>
}

interface Match {
  library: Library
  file: LibraryFile
  chunk: LibraryChunk
  /** How often each word of the query stands in it, by its code. */
  counts: Map<number, number>
}

/** The chunks that fit a query best, in the manner of BM25 but without regard to their length. */
export async function rank(
  indexes: Map<Library, LibraryFile[]>,
  query: string,
  limit: number,
): Promise<Ranking> {
  const asked = Map.groupBy(indexes.size ? tokenize(query.slice(0, MAX_QUERY)) : [], wordCode)
  if (!asked.size) return { sources: [], weights: new Map() }
  const { matches, total, holders } = await findMatches(indexes, new Set(asked.keys()))
  const weightOf = (code: number) => {
    const held = holders.get(code)!
    return asked.get(code)!.length * Math.log(1 + (total - held + 0.5) / (held + 0.5))
  }

  const scored: [score: number, Match][] = []
  const breathe = breather()
  for (const match of matches) {
    await breathe()
    let score = 0
    for (const [code, count] of match.counts) score += (1 + Math.log(count)) * weightOf(code)
    if (scored.length === limit && score <= scored[limit - 1][0]) continue
    scored.splice(scored.findLastIndex(([other]) => other >= score) + 1, 0, [score, match])
    scored.length = Math.min(scored.length, limit)
  }
  return {
    sources: scored.map(([score, match]) => sourceOf(match, score)),
    weights: new Map(holders.keys().map((code) => [asked.get(code)![0], weightOf(code)])),
  }
}

async function findMatches(indexes: Map<Library, LibraryFile[]>, codes: Set<number>) {
  const countIn = counter(codes)
  const found = { matches: [] as Match[], total: 0, holders: new Map<number, number>() }
  const breathe = breather()
  for (const [library, files] of indexes) {
    for (const file of files) {
      found.total += file.chunks.length
      for (const chunk of file.chunks) {
        const counts = countIn(chunk.words)
        if (!counts) continue
        found.matches.push({ library, file, chunk, counts })
        for (const code of counts.keys()) found.holders.set(code, (found.holders.get(code) ?? 0) + 1)
      }
      await breathe()
    }
  }
  return found
}

function counter(codes: Set<number>) {
  // Millions of words pass here; a look into a table turns nearly all of them away.
  const sieve = new Uint8Array(SIEVE + 1)
  for (const code of codes) sieve[code & SIEVE] = 1
  return (words: Int32Array) => {
    let counts: Map<number, number> | undefined
    for (let at = 0; at < words.length; at++) {
      const code = words[at]
      if (!sieve[code & SIEVE] || !codes.has(code)) continue
      counts ??= new Map()
      counts.set(code, (counts.get(code) ?? 0) + 1)
    }
    return counts
  }
}

const sourceOf = ({ library, file, chunk }: Match, score: number): LibrarySource => ({
  libraryId: library.id,
  libraryName: library.name,
  file: file.path,
  rel: file.rel,
  startLine: chunk.startLine,
  endLine: chunk.endLine,
  text: chunk.text,
  score: Math.round(score * 1000) / 1000,
})
