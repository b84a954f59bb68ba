/**
 * Selected text as Markdown. A block of a reply that is selected whole is given as the model wrote it; only what
 * the selection cuts through is read back from the page.
 */
import { codeBlock } from '../../../common/markdown.ts'
import { blockSources } from '../reply/block-sources.ts'

/** What the interface draws around a text. The titles of a table's columns are buttons, too. */
export const NOT_TEXT =
  'button:not(th > button, .reply-cite), .reply-block-bar, .reply-code > header, svg, style, [popover], .sr-only'
/** Elements of which a part means nothing without the rest. */
const INDIVISIBLE = '.katex-display, .reply-code'

export function selectionToMarkdown(range: Range): string {
  const { commonAncestorContainer: common } = range
  const element = common instanceof Element ? common : common.parentElement!
  const block = element.closest('.reply-block')
  if (block && isWhole(block, range)) return toMarkdown(block, range).trim()
  const rows = element.matches('thead, tbody, tr') ? element.closest('table') : null
  return toMarkdown(element.closest(INDIVISIBLE) ?? element.closest('.katex') ?? rows ?? common, range).trim()
}

function toMarkdown(node: Node, range: Range): string {
  if (!range.intersectsNode(node)) return ''
  if (node instanceof Text) return selectedOf(node, range)
  if (!(node instanceof Element) || node.matches(NOT_TEXT)) return ''
  const source = blockSources.get(node)
  if (source && isWhole(node, range)) return paragraph(source)
  const { display, userSelect } = getComputedStyle(node)
  const write = WRITERS.find(([selector]) => node.matches(selector))?.[1]
  if (write) return write(node, range)
  if (display === 'none' || userSelect === 'none') return ''
  const inner = innerOf(node, range)
  return node.matches('p, div, section, article') ? paragraph(inner) : inner
}

const innerOf = (element: Element, range: Range) =>
  joined([...element.childNodes].map((child) => toMarkdown(child, range)))

/** Between two blocks stands one empty line, however many each of them asks for. */
export const joined = (pieces: string[]): string =>
  pieces.reduce((text, piece) => {
    if (piece.startsWith('\n\n')) return text.trimEnd() + piece
    return text + (text.endsWith('\n') ? piece.replace(/^[\n ]+/, '') : piece)
  }, '')

export function selectedOf(
  text: Text,
  { startContainer, startOffset, endContainer, endOffset }: Range,
): string {
  return text.data.slice(
    text === startContainer ? startOffset : 0,
    text === endContainer ? endOffset : undefined,
  )
}

/** The pieces of an element's own text, each with how much of it is selected. */
function* piecesOf(node: Node, range: Range): Generator<{ text: string; selected: string }> {
  if (node instanceof Text && node.data.trim())
    yield {
      text: node.data.trim(),
      selected: range.intersectsNode(node) ? selectedOf(node, range).trim() : '',
    }
  if (node instanceof Element && !node.matches(`${NOT_TEXT}, .katex-mathml, .reply-cite`))
    for (const child of node.childNodes) yield* piecesOf(child, range)
}

const isTouched = (element: Element, range: Range) =>
  piecesOf(element, range).some(({ selected }) => selected)

/** The code in whose place a diagram or a form stands. */
export function drawnSource(block: Element): string | undefined {
  const source = blockSources.get(block) ?? ''
  return /^\s*(```|~~~)/.test(source) && !block.querySelector('pre') ? source : undefined
}

function isWhole(block: Element, range: Range): boolean {
  const [start, end] = [range.startContainer, range.endContainer]
  if (!block.contains(start) && !block.contains(end)) return true
  // A diagram or a form has nothing but its source to give.
  if (drawnSource(block)) return isTouched(block, range)
  return isTouched(block, range) && piecesOf(block, range).every(({ text, selected }) => text === selected)
}

export const paragraph = (text: string) =>
  text.trim() ? `\n\n${text.replace(/^\n+/, '').trimEnd()}\n\n` : ''

type Writer = (element: Element, range: Range) => string

/** Blanks stay outside: "**bold **" is not bold. */
const between =
  (mark: string): Writer =>
  (element, range) =>
    innerOf(element, range).replace(/\S(.*\S)?/s, (words) => mark + words + mark)

/** Keeps a tag for which Markdown has no signs. */
const tag: Writer = (element, range) => {
  const name = element.localName
  return innerOf(element, range).replace(/.+/s, (text) => `<${name}>${text}</${name}>`)
}

const formula =
  (write: (source: string) => string): Writer =>
  (element, range) =>
    isTouched(element, range) ? write(element.querySelector('annotation')?.textContent ?? '') : ''

const heading: Writer = (element, range) =>
  paragraph(innerOf(element, range).replace(/^(?=.)/, `${'#'.repeat(Number(element.tagName[1]))} `))

const link: Writer = (element, range) =>
  innerOf(element, range).replace(/.+/s, (text) => `[${text}](${element.getAttribute('href')})`)

const quote: Writer = (element, range) =>
  paragraph(
    innerOf(element, range)
      .trim()
      .replace(/^.+$|^(?=\n)/gm, (line) => `> ${line}`.trimEnd()),
  )

const code: Writer = (element, range) => {
  const lines = element.querySelector('pre') ?? element
  const source = range.intersectsNode(lines) ? codeIn(lines, range).replace(/\n$/, '') : ''
  const language = lines.querySelector('code')?.className.match(/language-(\S+)/)?.[1]
  return source && paragraph(codeBlock(source, language))
}

function codeIn(node: Node, range: Range): string {
  if (!range.intersectsNode(node)) return ''
  if (node instanceof Text) return selectedOf(node, range)
  return [...node.childNodes].map((child) => codeIn(child, range)).join('')
}

/** The further lines of an item stand below its first word. */
export function listItem(list: Element, index: number, text: string): string {
  const mark = list instanceof HTMLOListElement ? `${list.start + index}. ` : '- '
  return mark + text.replace(/\n(?=.)/g, `\n${' '.repeat(mark.length)}`)
}

const list: Writer = (element, range) => {
  const items = [...element.children].flatMap((item, index) => {
    const text = range.intersectsNode(item) ? innerOf(item, range).trim() : ''
    if (!text) return []
    const box = item.querySelector<HTMLInputElement>(':scope > input, :scope > p > input')
    return listItem(element, index, `${box ? `[${box.checked ? 'x' : ' '}] ` : ''}${text}`)
  })
  return element.parentElement!.matches('li') ? `\n${items.join('\n')}\n` : paragraph(items.join('\n'))
}

/** Rows come whole and with the titles above them: less would be no table. */
const table: Writer = (element, range) => {
  const [titles, ...rows] = (element as HTMLTableElement).rows
  if (!isTouched(element, range)) return ''
  const cellsOf = (row: HTMLTableRowElement) => {
    const whole = new Range()
    whole.selectNode(row)
    const cells = [...row.cells].filter((cell) => !cell.matches('.reply-row-actions'))
    return cells.map((cell) => innerOf(cell, whole).trim().replaceAll('|', '\\|').replaceAll('\n', '<br>'))
  }
  const header = cellsOf(titles).map((title) => title.replace(/ [▲▼]$/, ''))
  const body = rows.filter((row) => isTouched(row, range)).map(cellsOf)
  return paragraph(
    [header, header.map(() => '---'), ...body].map((row) => `| ${row.join(' | ')} |`).join('\n'),
  )
}

/** The first writer whose selector fits an element writes it. */
const WRITERS: [selector: string, write: Writer][] = [
  ['.reply-cite', (chip) => `[${chip.textContent}]`],
  ['.katex-display', formula((source) => paragraph(`$$${source}$$`))],
  ['.katex', formula((source) => `$${source}$`)],
  ['.reply-code, pre', code],
  ['code', between('`')],
  ['strong, b', between('**')],
  ['em, i', between('*')],
  ['del', between('~~')],
  ['sup, sub, kbd', tag],
  ['h1, h2, h3, h4, h5, h6', heading],
  ['a[href]', link],
  ['img', (image) => `![${image.getAttribute('alt') ?? ''}](${image.getAttribute('src')})`],
  ['blockquote', quote],
  ['ul, ol', list],
  ['table', table],
  ['br', () => '\n'],
  ['hr', () => paragraph('---')],
]
