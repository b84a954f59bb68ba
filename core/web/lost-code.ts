import type { PageDocument, PageElement } from './dom.ts'

/** The number of an element in its page. The search for the article keeps it where it keeps the element. */
const PLACE = 'data-place'
/** What is not shown, or is not part of the text. */
const ELSEWHERE =
  '[hidden], [aria-hidden="true"], [style*="display:none" i], [style*="display: none" i], nav, aside, footer, [class*="comment" i]'
const CODE = 'pre'
const HEADING = 'h2, h3, h4'
/** Each one costs a look at what stands around it. */
const MAX_BLOCKS = 300
/** Characters beside the code itself: the name of its file, or of its language. */
const CAPTION = 150

export function numberElements(document: PageDocument): void {
  if (!document.querySelector(CODE)) return
  let number = 0
  for (const element of document.querySelectorAll('body *')) element.setAttribute(PLACE, String(number++))
}

/**
 * The search for the article drops code that stands in a box of its own, and headings whose classes say how the page
 * scrolls to them. Within the article, both come back to their places.
 */
export function putCodeBack(document: PageDocument, article: PageElement): void {
  const kept = new Map<string | null, PageElement>()
  const keep = (elements: Iterable<PageElement>) => {
    for (const element of elements) kept.set(element.getAttribute(PLACE), element)
  }
  keep(article.querySelectorAll(`[${PLACE}]`))
  const isKept = (element: PageElement | null) => kept.has(element?.getAttribute(PLACE) ?? '')

  const lost = [...document.querySelectorAll(`${CODE}, ${HEADING}`)].filter((element) => !isKept(element))
  for (const block of lost.slice(0, MAX_BLOCKS)) {
    if (isKept(block) || block.closest(ELSEWHERE)) continue
    const box = boxOf(block, isKept)
    if (block.nodeName !== 'PRE' && !isKept(box.nextElementSibling)) continue
    let home = box.parentElement
    while (home && !isKept(home)) home = home.parentElement
    if (!home) continue
    const copy = box.cloneNode(true)
    for (const element of [...copy.querySelectorAll(ELSEWHERE)]) element.remove()
    insert(copy, kept.get(home.getAttribute(PLACE))!)
    keep([copy, ...copy.querySelectorAll('*')])
  }
}

/** What holds the block and little else. */
function boxOf(block: PageElement, isKept: (element: PageElement) => boolean): PageElement {
  const most = block.textContent.length * 1.5 + CAPTION
  let box = block
  for (let around = box.parentElement; around && !isKept(around); around = around.parentElement) {
    if (around.textContent.length > most) break
    box = around
  }
  return box
}

function insert(copy: PageElement, home: PageElement): void {
  const placeOf = (element: PageElement) => Number(element.getAttribute(PLACE) ?? -1)
  const next = Array.from(home.children).find((child) => placeOf(child) > placeOf(copy))
  if (next) next.replaceWith(copy, next)
  else home.append(copy)
}
