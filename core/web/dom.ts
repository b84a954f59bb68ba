import { parseHTML } from 'linkedom'

/** What the core uses of a parsed page; it has no types of the DOM itself. */
export interface PageElement {
  nodeName: string
  textContent: string
  parentElement: PageElement | null
  firstElementChild: PageElement | null
  nextElementSibling: PageElement | null
  previousElementSibling: PageElement | null
  previousSibling: PageElement | null
  children: ArrayLike<PageElement>
  childNodes: Iterable<PageElement>
  getAttribute(name: string): string | null
  setAttribute(name: string, value: string): void
  removeAttribute(name: string): void
  remove(): void
  cloneNode(deep: boolean): PageElement
  append(...content: (PageElement | string)[]): void
  prepend(...content: (PageElement | string)[]): void
  replaceWith(...content: (PageElement | string)[]): void
  closest(selector: string): PageElement | null
  querySelector(selector: string): PageElement | null
  querySelectorAll(selector: string): Iterable<PageElement>
}

export interface PageDocument extends Omit<PageElement, 'parentElement' | 'cloneNode'> {
  body: PageElement
  createElement(tag: string): PageElement
  cloneNode(deep: boolean): PageDocument
}

const OUTER_TAGS = /<\/?(!doctype|html|head|body)\b[^<>]*>/gi

/** Browsers pass over it in HTML, where the parser takes all that follows for a comment. */
const CDATA = '<![CDATA['

/** HTML allows to leave out any of the outer tags, but without one the parser takes the page for empty. */
export function parsePage(html: string): PageDocument {
  const parse = (page: string) => parseHTML(page.replaceAll(CDATA, '')).document as unknown as PageDocument
  const document = parse(html)
  const [root] = Array.from(document.children)
  const [head, body] = Array.from(root?.children ?? [], ({ nodeName }) => nodeName)
  if (root?.nodeName === 'HTML' && head === 'HEAD' && body === 'BODY') return document
  return parse(`<html><head></head><body>${html.replace(OUTER_TAGS, '')}</body></html>`)
}

/** By these, a text is known again in other spacing and marks: "½ cup" equals "1/2 cup". */
export const lettersOf = (text: string) =>
  text
    .normalize('NFKD')
    .replace(/[^\p{L}\p{N}]+/gu, '')
    .toLowerCase()
