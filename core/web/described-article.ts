import { lettersOf, type PageDocument } from './dom.ts'
import { linkedData, withoutHtml } from './linked-data.ts'

/** Characters; a shorter text is a summary. */
const MIN_ARTICLE = 300
const SENTENCE_END = /(?<=[.!?…])\s+|\n+/
/** Letters of a sentence by which it is known again, and of the shortest that tells anything. */
const KNOWN_BY = 40
const MIN_SENTENCE = 30
/** An article of which the text lacks more than this is missing. */
const LOST = 1 / 2

/** The article as a page gives it to search engines. */
export function describedArticle(document: PageDocument): string {
  let longest = ''
  for (const { articleBody } of linkedData(document))
    if (typeof articleBody === 'string' && articleBody.length > longest.length) longest = articleBody
  return longest.length < MIN_ARTICLE ? '' : withoutHtml(longest).trim()
}

/** Whether a text lacks the article: some pages let only their scripts show it. */
export function lacks(text: string, article: string): boolean {
  const known = lettersOf(text)
  const sentences = article.split(SENTENCE_END).map(lettersOf)
  const telling = sentences.filter(({ length }) => length > MIN_SENTENCE)
  const lost = telling.filter((letters) => !known.includes(letters.slice(0, KNOWN_BY)))
  return lost.length > telling.length * LOST
}
