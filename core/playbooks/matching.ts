import type { PlaybookEntry } from '../../common/playbooks/playbook.ts'

const STOP = new Set(
  `a an and are as at be but by can do for from get go has have how i in into is it its me my of on onto or our
  please so than that the then this to up us we what when where which will with you your just now there them
  they open start run use make want need`.split(/\s+/),
)

const KEYWORD_SCORE = 2
const WHOLE_QUERY_SCORE = 2
/** One word in common is chance. */
const LEAST_MATCH = 2

/** "3v3", "c++" and "e-mail" are words; dots and hyphens at either end are not part of one. */
const WORD = /[a-z0-9+#](?:[a-z0-9+#.-]*[a-z0-9+#])?/g

function words(text: string): Set<string> {
  const all = text.toLowerCase().match(WORD) ?? []
  return new Set(all.filter((word) => word.length > 1 && !STOP.has(word)))
}

/** For a request, best first. Steps do not count: they name every window and key that was ever touched. */
export function matchPlaybooks(entries: PlaybookEntry[], request: string): PlaybookEntry[] {
  const wanted = words(request)
  return ranked(entries, LEAST_MATCH, ({ title, task, pc, notes, keywords }) =>
    overlap(wanted, [title, task, pc, notes], keywords),
  )
}

/** For the person's search, best first; all of them when the query has no words. */
export function searchPlaybooks(entries: PlaybookEntry[], query: string): PlaybookEntry[] {
  const wanted = words(query)
  if (!wanted.size) return entries
  const whole = query.trim().toLowerCase()
  return ranked(entries, 1, ({ title, task, pc, notes, keywords, steps }) => {
    const text = [title, task, ...keywords, ...steps].join(' ')
    const bonus = text.toLowerCase().includes(whole) ? WHOLE_QUERY_SCORE : 0
    return overlap(wanted, [text, pc, notes], keywords) + bonus
  })
}

function overlap(wanted: Set<string>, texts: (string | null)[], keywords: string[]): number {
  const named = keywords.map(words).filter((own) => own.size && own.isSubsetOf(wanted))
  return words(texts.join(' ')).intersection(wanted).size + KEYWORD_SCORE * named.length
}

function ranked(entries: PlaybookEntry[], least: number, scoreOf: (entry: PlaybookEntry) => number) {
  return entries
    .map((entry) => ({ entry, score: scoreOf(entry) }))
    .filter(({ score }) => score >= least)
    .sort((a, b) => b.score - a.score || b.entry.uses - a.entry.uses)
    .map(({ entry }) => entry)
}
