import { sum } from '../../common/numbers.ts'
import { lettersOf, type PageDocument, type PageElement } from './dom.ts'

/** How pages mark what somebody has written in a thread. */
const POST = /post|message|comment|reply|answer/i
const MIN_POSTS = 3
/** Letters by which a post is known again. It may begin with its writer's name, which stands in others, too. */
const KNOWN_BY = [20, 60] as const
/** How much of the article's text lies in posts, and in what holds them, when it is a thread. */
const THREAD = { posts: 1 / 2, whole: 0.97 }

/** The search for the article drops the short posts of a thread. Then this is what holds them all. */
export function findShortPosts(document: PageDocument, article: PageElement): PageElement | undefined {
  const known = lettersOf(article.textContent)
  const isKept = (text: string) => known.includes(text.slice(...KNOWN_BY))
  const holds = (texts: string[], share: number) => lengthOf(texts) > known.length * share

  const groups = Map.groupBy(document.querySelectorAll('body [class]'), ({ parentElement }) => parentElement!)
  for (const [parent, children] of groups) {
    const posts = children.length < MIN_POSTS ? [] : postsAmong(children).map(lettersIn)
    const kept = posts.filter(isKept)
    if (posts.length < MIN_POSTS || kept.length === posts.length || !holds(kept, THREAD.posts)) continue
    const lostLess = lengthOf(posts) < 2 * lengthOf(kept)
    if (lostLess && holds(Array.from(parent.children, lettersIn).filter(isKept), THREAD.whole))
      // The question may stand apart from its answers.
      return parent.closest('main, [role=main]') ?? parent
  }
}

const lettersIn = ({ textContent }: PageElement) => lettersOf(textContent)
const lengthOf = (texts: string[]) => sum(texts.map(({ length }) => length))

/** The most that share their first class: every second post may have another one for its colour. */
function postsAmong(elements: PageElement[]): PageElement[] {
  const classesOf = (element: PageElement) => element.getAttribute('class')!.trim().split(/\s+/)
  const groups = [...Map.groupBy(elements, (element) => classesOf(element)[0]).values()]
  const [most] = groups.sort((one, other) => other.length - one.length)
  const { 0: first } = most
  // Of the parts of one article, each may be called after the post in its own way.
  const shared = classesOf(first).filter((name) => most.every((one) => classesOf(one).includes(name)))
  return POST.test(`${shared} ${first.getAttribute('itemtype')}`) ? most : []
}
