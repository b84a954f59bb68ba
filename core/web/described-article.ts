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

/** The article as a page gives it to search engines. A page that describes several only lists them. */
export function describedArticle(document: PageDocument): string {
  const articles = new Set<string>()
  for (const { articleBody } of linkedData(document))
    if (typeof articleBody === 'string' && articleBody.length >= MIN_ARTICLE) articles.add(articleBody)
  const [article] = articles
  return articles.size === 1 ? withoutHtml(article).trim() : ''
}

/** Whether a text lacks the article: some pages let only their scripts show it. */
export function lacks(text: string, article: string): boolean {
  const known = lettersOf(text)
  const sentences = article.split(SENTENCE_END).map(lettersOf)
  const telling = sentences.filter(({ length }) => length > MIN_SENTENCE)
  const lost = telling.filter((letters) => !known.includes(letters.slice(0, KNOWN_BY)))
  return lost.length > telling.length * LOST
}
