/**
 * What is copied from the window arrives in a mail, a letter or a sheet as a plain document. By itself the engine
 * hands over the window's colours, its buttons and every sign of a drawn formula.
 */
import { asDocument, CELL_PADDING, isOwnAddress } from '../reply/as-document.tsx'
import { isTypingTarget } from '../widgets/typing.ts'
import { documentText } from './document-text.ts'
import { drawnSource, NOT_TEXT, selectedOf } from './markdown.ts'

const BLOCKS = 'p, h1, h2, h3, h4, h5, h6, blockquote, pre, ul, ol, li, dl, dt, dd, hr, table'
const TABLE_PARTS = 'caption, thead, tbody, tfoot, tr, th, td'
const INLINE = 'b, strong, i, em, u, s, del, code, sup, sub, kbd, br'
/** These mean the same wherever they arrive. Nothing else of the page travels. */
const KEPT = `${BLOCKS}, ${TABLE_PARTS}, ${INLINE}`
/** A part of these says little without them: cells stay a table, lines of code stay code. */
const AROUND = 'a, pre, table, thead, tbody, tfoot, tr'
/** What is selected within one of these is just words. */
const HOLDERS = 'li, td, th'
/** What is far from the view stands there as the model wrote it. */
const UNDRAWN = '.reply-undrawn, .chat-plain'

const LEFT_OUT = `${NOT_TEXT}, .reply-row-actions`

/** Answers the page's `copy` event. What is copied from a field stays as it is. */
export function copyCleanly(event: ClipboardEvent): void {
  if (event.defaultPrevented || isTypingTarget(event.target)) return
  if (giveSelection(event.clipboardData)) event.preventDefault()
}

/** Answers `dragstart`: selected words can be dragged into another program, too. Links and rows go as they are. */
export function dragCleanly({ target, dataTransfer }: DragEvent): void {
  if (!(target as HTMLElement).draggable && !isTypingTarget(target)) giveSelection(dataTransfer)
}

function giveSelection(data: DataTransfer | null): boolean {
  const selection = getSelection()
  if (!selection || selection.isCollapsed) return false
  const copied = document.createElement('div')
  copied.append(...copyWithSurroundings(selection.getRangeAt(0)))
  const text = documentText(copied)
  if (!text) return false
  data?.setData('text/html', copied.innerHTML)
  data?.setData('text/plain', text)
  return true
}

function copyWithSurroundings(range: Range): Node[] {
  const { commonAncestorContainer: common } = range
  const element = common instanceof Element ? common : common.parentElement!
  const start = element.closest('.katex') ?? common
  let copies = copyOf(start, range)
  if (element === start && element.matches(HOLDERS))
    return copies.flatMap(({ childNodes }) => [...childNodes])
  let around = start.parentElement
  for (; around && !around.matches(HOLDERS); around = around.parentElement)
    if (around.matches(AROUND)) copies = wrap(around, copies, range)
  return copies
}

function copyOf(node: Node, range: Range): Node[] {
  if (node instanceof Text) return linesOf(node, selectedOf(node, range))
  if (!(node instanceof HTMLElement)) return []
  if (node.dataset.picture !== undefined) return unseenPicture(node)
  if (node.matches(LEFT_OUT)) return []
  if (node.matches('.katex')) return formulaOf(node)
  if (node.matches('.reply-cite')) return [new Text(`[${node.textContent}]`)]
  if (node instanceof HTMLImageElement) return pictureOf(node)
  if (node.matches('[type=checkbox]')) return [new Text((node as HTMLInputElement).checked ? '☑' : '☐')]
  const isCut = node.contains(range.startContainer) || node.contains(range.endContainer)
  if (node.matches(UNDRAWN) && !isCut) return [...asDocument(node.textContent).childNodes]
  const drawing = node.querySelector(':scope > .diagrams-card .diagrams-picture') && drawnSource(node)
  if (drawing) return [...asDocument(drawing).childNodes]
  const { display, userSelect } = getComputedStyle(node)
  if (display === 'none' || (userSelect === 'none' && !node.matches('th > button'))) return []

  const inner = [...node.childNodes].flatMap((child) => {
    if (range.intersectsNode(child)) return copyOf(child, range)
    // The other cells of a row keep their columns, unless the selection lies in that row alone.
    const isCell = child instanceof HTMLTableCellElement && !child.matches(LEFT_OUT)
    return isCell && !node.contains(range.commonAncestorContainer) ? [document.createElement('td')] : []
  })
  // A row of the window's own words may be a paragraph; a document's holds no blocks.
  if (node instanceof HTMLParagraphElement && inner.some(isBlock)) return inner
  if (node.matches(`${KEPT}, a`)) return wrap(node, inner, range)
  const isLine = !/^(inline|contents)/.test(display) && !inner.some(isBlock)
  return isLine ? wrap(document.createElement('div'), inner, range) : inner
}

const isBlock = (node: Node) => node instanceof Element && node.matches(`${BLOCKS}, ${TABLE_PARTS}, div`)

/** Puts a bare element like this one around the copies, unless it would be empty. */
function wrap(element: Element, copies: Node[], range: Range): Node[] {
  if (element instanceof HTMLAnchorElement && isOwnAddress(element.href)) return copies
  // Writer does not know the other name of struck words, and a price that is gone would look valid.
  const bare = document.createElement(element.localName === 'del' ? 's' : element.localName)
  bare.append(...copies)
  if (element instanceof HTMLAnchorElement) bare.setAttribute('href', element.href)
  if (bare instanceof HTMLTableElement) bare.cellPadding = String(CELL_PADDING)
  if (element instanceof HTMLOListElement) {
    const first = [...element.children].findIndex((item) => range.intersectsNode(item))
    bare.setAttribute('start', String(element.start + first))
  }
  return bare.textContent!.trim() || bare.matches('br, hr, td, th, :has(img)') ? [bare] : []
}

function formulaOf(formula: Element): Node[] {
  const source = formula.querySelector('annotation')?.textContent ?? ''
  if (!formula.closest('.katex-display')) return [new Text(source)]
  return [Object.assign(document.createElement('p'), { textContent: source })]
}

/** Line ends and blanks that the window shows, as in the person's own messages, show everywhere. */
function linesOf({ parentElement: parent }: Text, text: string): Node[] {
  const isKept = /^(pre|break)/.test(getComputedStyle(parent!).whiteSpace)
  if (!isKept || parent!.closest('pre')) return [new Text(text)]
  const lines = text.split('\n').map((line) => new Text(line.replace(/^ | (?= )/g, '\u00a0')))
  return lines.flatMap((line, index) => (index ? [document.createElement('br'), line] : [line]))
}

/** A picture from outside that nobody has asked for yet. */
function unseenPicture({ title: href, dataset }: HTMLElement): Node[] {
  return [Object.assign(document.createElement('a'), { href, textContent: dataset.picture || href })]
}

function pictureOf({ src, alt }: HTMLImageElement): Node[] {
  if (isOwnAddress(src)) return [new Text(alt)]
  return [Object.assign(document.createElement('img'), { src, alt })]
}
