/** A document as one would type it into a plain editor, without the signs of Markdown. */
import { oneLine } from '../../../common/text.ts'
import { joined, listItem, paragraph } from './markdown.ts'

type Writer = (element: Element) => string

export const documentText = (document: Element): string =>
  innerOf(document)
    .replaceAll('\u00a0', ' ')
    .replace(/ +$/gm, '')
    .replace(/^\n+|\n+$/g, '')

const innerOf = (element: Element): string => joined([...element.childNodes].map(textOf))

function textOf(node: Node): string {
  if (node instanceof Text) return node.data.replace(/[ \t\n]+/g, ' ')
  if (!(node instanceof Element)) return ''
  const write = WRITERS.find(([selector]) => node.matches(selector))?.[1]
  return write ? write(node) : innerOf(node)
}

const list: Writer = (element) => {
  const items = [...element.children].map((item, index) => listItem(element, index, innerOf(item).trim()))
  return element.parentElement!.matches('li') ? `\n${items.join('\n')}\n` : paragraph(items.join('\n'))
}

/** A sheet puts what stands between tabs into cells of its own. */
const table: Writer = (element) => {
  const rows = [...(element as HTMLTableElement).rows]
  const textsOf = ({ cells }: HTMLTableRowElement) => [...cells].map((cell) => oneLine(innerOf(cell)))
  return `\n\n${rows.map((row) => textsOf(row).join('\t')).join('\n')}\n\n`
}

/** The first writer whose selector fits an element writes it. */
const WRITERS: [selector: string, write: Writer][] = [
  ['pre', (code) => paragraph(code.textContent)],
  ['p, h1, h2, h3, h4, h5, h6, blockquote', (element) => paragraph(innerOf(element))],
  ['div, dt, dd', (element) => `\n${innerOf(element).trim()}\n`],
  ['ul, ol', list],
  ['table', table],
  ['img', (picture) => picture.getAttribute('alt') ?? ''],
  ['br', () => '\n'],
  ['hr', () => paragraph('---')],
]
