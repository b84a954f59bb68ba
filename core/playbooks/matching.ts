import { EVERYDAY_WORDS, sharedWords, WRITE } from '../../common/everyday-words.ts'
import type { PlaybookEntry } from '../../common/playbooks/playbook.ts'
import { asksToKnow } from '../../common/question-words.ts'
import { stemOf } from '../../common/stems.ts'
import { folded, tokenizer } from '../../common/words.ts'

const WHOLE_QUERY_SCORE = 2
const LEAST_FOUND = 0.5
/** One word in common is chance. */
const LEAST_MATCH = 2
/** With so many more words in a request, another one may be chance. */
const WORDS_PER_CHANCE = 25

/** "Do we have a logo?", "Tell me if Tom called", and "Sales were bad this week", which only tells. */
const NO_REQUEST =
  /^[^\p{L}\d]*(?:(?:\p{L}+ ){1,2}(?:were|waren)|(?:do|have) (?:i|we|you|they)|tell me (?:if|when|what|how))(?!\p{L})/iu

/** "3v3", "c++" and "e-mail" are words; dots and hyphens at the end are not part of one. */
const split = tokenizer('', { joiners: String.raw`+#.\-`, shortest: 2 })
const DROPPED = new Set(split(EVERYDAY_WORDS))

function words(...texts: (string | null)[]): Set<string> {
  const all = split(texts.join(' ')).map((word) =>
    word.replace(/(?<![.-])[.-]+$/, '').replace(/^(week|month|year)ly$/, '$1'),
  )
  return new Set(all.filter((word) => !DROPPED.has(word)).map(stemOf))
}

/**
 * For a request, best first. Steps and notes do not count: they name every window and key that was ever touched. A
 * request says first what is to be done, and where that is something else, more has to fit: "Write a LinkedIn post"
 * is not "Post on LinkedIn".
 */
export function matchPlaybooks(entries: PlaybookEntry[], request: string): PlaybookEntry[] {
  const said = words(request)
  const [first = ''] = asksToKnow(request) || NO_REQUEST.test(request) ? [] : said
  const wanted = said.difference(words(WRITE))
  const least = LEAST_MATCH + Math.floor(wanted.size / WORDS_PER_CHANCE)
  return ranked(entries, least, ({ title, task, pc, keywords }) => {
    const own = words(title, task, pc, ...keywords)
    const shared = sharedWords(own, wanted)
    return own.has(first) || shared > least ? shared : 0
  })
}

/** For the person's search, best first; all of them when the query has no words. */
export function searchPlaybooks(entries: PlaybookEntry[], query: string): PlaybookEntry[] {
  const wanted = words(query)
  const whole = folded(query.trim())
  if (!wanted.size) return entries
  return ranked(entries, LEAST_FOUND, ({ title, task, pc, notes, keywords, steps }) => {
    const text = [title, task, ...keywords, ...steps, pc, notes].join(' ')
    const bonus = folded(text).includes(whole) ? WHOLE_QUERY_SCORE : 0
    return sharedWords(words(text), wanted) + bonus
  })
}

function ranked(entries: PlaybookEntry[], least: number, scoreOf: (entry: PlaybookEntry) => number) {
  return entries
    .map((entry) => ({ entry, score: scoreOf(entry) }))
    .filter(({ score }) => score >= least)
    .sort((a, b) => b.score - a.score || b.entry.uses - a.entry.uses)
    .map(({ entry }) => entry)
}
