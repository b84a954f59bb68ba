/** What the core uses of a parsed page; it has no types of the DOM itself. */
export interface PageElement {
  nodeName: string
  textContent: string
  parentElement: PageElement | null
  firstElementChild: PageElement | null
  nextElementSibling: PageElement | null
  children: ArrayLike<PageElement>
  getAttribute(name: string): string | null
  setAttribute(name: string, value: string): void
  removeAttribute(name: string): void
  remove(): void
  closest(selector: string): PageElement | null
  querySelector(selector: string): PageElement | null
  querySelectorAll(selector: string): Iterable<PageElement>
}

export interface PageDocument extends Omit<PageElement, 'parentElement'> {
  body: PageElement
  cloneNode(deep: boolean): PageDocument
}

const OUTER_TAGS = /<\/?(!doctype|html|head|body)\b[^<>]*>/gi

/** Also of a page without the outer tags, which HTML allows to leave out and the parser misses. */
export async function parsePage(html: string): Promise<PageDocument> {
  const { parseHTML } = await import('linkedom')
  const hasAll = /<html[\s>]/i.test(html) && /<body[\s>]/i.test(html)
  const whole = hasAll ? html : `<html><body>${html.replace(OUTER_TAGS, '')}</body></html>`
  return parseHTML(whole).document as unknown as PageDocument
}
