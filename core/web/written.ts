import { factsLine, oneLine } from '../../common/text.ts'
import type { PageDocument, PageElement } from './dom.ts'

/** What the search for the article has found, an article or not. */
export interface Article {
  title?: string | null
  content?: PageElement | null
  byline?: string | null
  publishedTime?: string | null
}

/** Parts of the names by which pages mark the two days. A "startDate" is the day of an event. */
const UPDATED = /modified|updat/i
const PUBLISHED =
  /^(?!.*(modified|updat)).*(pub(?!lisher)|created|issued|(^|[.:])date$|^(article|citation)_.*date)/i

/** Times in these places belong to a page's comments, or to other pages. */
const ELSEWHERE = 'aside, nav, footer, li, [class*="comment" i], [id*="comment" i], [class*="related" i]'

const DAY = /^(\d{4})-?([01]\d)-?([0-3]\d)/
const DAY_IN_PATH = /\/(\d{4})[/-](\d{1,2})[/-](\d{1,2})\//
const MAX_DATE = 40
const MAX_NAMES = 120

/** When a page was written and by whom, in one line; empty when it does not say. */
export function writtenWhen(
  document: PageDocument,
  article: Article | undefined,
  url: string,
): string | undefined {
  const published =
    dayOf(article?.publishedTime) ||
    named(document, PUBLISHED) ||
    timeIn(document, url) ||
    dayFrom(DAY_IN_PATH.exec(URL.parse(url)?.pathname ?? ''))
  const updated = named(document, UPDATED)
  const author = oneLine(article?.byline ?? '').replace(/^by:? /i, '')
  const facts = factsLine(
    published && `Published ${published}`,
    updated && updated !== published && `Updated ${updated}`,
    author && author.length < MAX_NAMES && !URL.canParse(author) && `By ${author}`,
  )
  return facts || undefined
}

/** The day as the page's own clock has it. */
function dayOf(time?: string | null): string {
  const text = oneLine(time ?? '')
  return dayFrom(DAY.exec(text)) || (/\b\d{4}\b/.test(text) && text.length < MAX_DATE ? text : '')
}

const dayFrom = (found: RegExpExecArray | null) =>
  found ? [found[1], found[2].padStart(2, '0'), found[3].padStart(2, '0')].join('-') : ''

function named(document: PageDocument, names: RegExp): string {
  for (const element of document.querySelectorAll('meta[content], [itemprop][datetime]')) {
    const name = ['property', 'name', 'itemprop', 'http-equiv'].map((kind) => element.getAttribute(kind))
    if (!name.some((one) => one && names.test(one))) continue
    const day = dayOf(element.getAttribute('content') ?? element.getAttribute('datetime'))
    if (day) return day
  }
  return ''
}

function timeIn(document: PageDocument, url: string): string {
  for (const time of document.querySelectorAll('time')) {
    // Blogs make of the time a link to the page itself.
    const target = time.closest('a')?.getAttribute('href') ?? url
    const isOwn = URL.parse(target)?.pathname === URL.parse(url)?.pathname
    if (isOwn && !time.closest(ELSEWHERE)) return dayOf(time.getAttribute('datetime') ?? time.textContent)
  }
  return ''
}
