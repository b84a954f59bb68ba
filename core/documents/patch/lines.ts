/** The text of a Word document or a slide line by line, as models get it, and where each line stands in the file. */
import { oneLine } from '../../../common/text.ts'
import { besideLabels } from '../edits/rows-and-points.ts'
import { refuse } from '../model.ts'
import { MARGINS, TITLES } from '../paragraphs.ts'
import { attribute, childOf, childrenOf, type Element, elementsIn, replaced } from './markup.ts'
import { paragraphText, withParagraphText } from './paragraph.ts'

/** A paragraph, or a table's row with a tab between its cells. */
export interface Line {
  text: string
  paragraph?: Element
  /** By column: a cell that covers several is followed by none. */
  cells?: (Element | undefined)[]
  isTitle?: boolean
}

/** What a file holds twice or what nobody sees: a drawing's stand-in, and moved text at its old place. */
const UNREAD = new Set(['Fallback', 'moveFrom'])

/** The type of a slide's placeholder; nothing for any other shape. */
export function placeholderType(xml: string, shape: Element): string | undefined {
  const element = elementsIn(xml, shape, 'ph').next().value as Element | undefined
  return element && (attribute(xml, element, 'type') ?? 'obj')
}

/** In the order in which they are read: a text box comes before the paragraph that holds it. */
export function linesIn(xml: string, parent?: Element): Line[] {
  const lines: Line[] = []
  for (const element of childrenOf(xml, parent)) {
    const { name } = element
    if (UNREAD.has(name)) continue
    const type = name === 'sp' && placeholderType(xml, element)
    if (type && MARGINS.includes(type)) continue
    const isTitle = TITLES.includes(type || '')
    const inside = name === 'tr' ? rowLines(xml, element) : linesIn(xml, element)
    lines.push(...(isTitle ? inside.map((line) => ({ ...line, isTitle })) : inside))
    const text = name === 'p' && paragraphText(xml, element).trim()
    if (text) lines.push({ text, paragraph: element })
  }
  return lines
}

/** A table's row is one line, unless the table merely places a text on its page. */
function rowLines(xml: string, row: Element): Line[] {
  const cells = [...elementsIn(xml, row, 'tc')].flatMap((cell) => [
    cell,
    ...Array.from({ length: columnsOf(xml, cell) - 1 }, () => undefined),
  ])
  const lines = cells.map((cell) => (cell ? linesIn(xml, cell) : []))
  const [only = [], ...others] = lines.filter(({ length }) => length)
  if (!others.length && only.length !== 1) return only
  return [{ text: lines.map(textOf).join('\t'), cells }]
}

export function columnsOf(xml: string, cell: Element): number {
  const span = childOf(xml, childOf(xml, cell, 'tcPr'), 'gridSpan')
  return (span && Number(attribute(xml, span, `${span.prefix}val`))) || 1
}

const textOf = (lines: Line[]) => oneLine(lines.map(({ text }) => text).join(' '))

/** The line that readers get as `texts[index]`. Of several with the same text it is the one in the same place. */
export function findLine(xml: string, texts: string[], index: number): Line | undefined {
  const isSame = (text: string) => oneLine(text) === oneLine(texts[index])
  const before = texts.slice(0, index).filter(isSame).length
  // A slide is read from its title on, wherever that lies among the shapes.
  const same = linesIn(xml).filter(({ text }) => isSame(text))
  return [...same.filter(({ isTitle }) => isTitle), ...same.filter(({ isTitle }) => !isTitle)][before]
}

/** `found` are the words by which an edit names what it changes. */
export function withLineText(
  xml: string,
  { text: old, paragraph, cells = [] }: Line,
  text: string,
  found?: string,
): string {
  if (paragraph) return withParagraphText(xml, paragraph, text)
  const texts = text.split('\t')
  while (texts.length > cells.length && !texts.at(-1)) texts.pop()
  // Empty cells at the end may be left out.
  if (texts.length > cells.length || texts.length < old.trimEnd().split('\t').length)
    refuse(
      `that is a row of a table. Give the texts of all its ${cells.length} cells, with a tab between them: ${old}`,
    )
  const before = cells.map((cell) => cell && textOf(linesIn(xml, cell)))
  const placed = besideLabels(before, texts.map(oneLine))
  return cells.reduceRight((changed: string, cell, i) => {
    const wanted = placed[i] ?? ''
    if (wanted === (before[i] ?? '')) return changed
    if (!cell) refuse(`cell ${i + 1} of that row is part of the one before it.`)
    return withCellText(changed, cell, wanted, found)
  }, xml)
}

function withCellText(xml: string, cell: Element, text: string, found?: string): string {
  const lines = linesIn(xml, cell)
  const starts = lines.map(({ paragraph, cells = [] }) => (paragraph ?? cells.find(Boolean))!.start)
  // A text box lies inside of a paragraph, whose end would move.
  if (starts.some((start, i) => start < starts[i - 1]))
    refuse('that cell holds more than text: change it in an Office program.')
  const [empty] = elementsIn(xml, cell, 'p')
  if (!lines.length) return empty ? withParagraphText(xml, empty, text) : refuse('that cell takes no text.')
  const old = lines.map((line) => line.text)
  const changes = filledLines(old, text, found) ?? changedLines(old, text)
  return [...changes].reduceRight((changed, [i, words]) => {
    const { paragraph } = lines[i]
    // Without its words it would be an empty point of a list.
    const isGone = !words && lines.length > 1 && paragraph && !hasMore(changed, paragraph)
    return isGone
      ? replaced(changed, paragraph.start, paragraph.end, '')
      : withLineText(changed, lines[i], words)
  }, xml)
}

/** Whether a paragraph holds more than words. */
const hasMore = (xml: string, { start, end }: Element) =>
  /<(?:\w+:)?(?:drawing|pict|object)\b/.test(xml.slice(start, end))

interface Word {
  word: string
  /** The number of its line, and its place in it. */
  line: number
  start: number
  end: number
}

const wordsIn = (lines: string[]): Word[] =>
  lines.flatMap((text, line) =>
    Array.from(text.matchAll(/\S+/g), ({ 0: word, index }) => ({
      word,
      line,
      start: index,
      end: index + word.length,
    })),
  )

/**
 * The lines of a cell, given all its words, where some were only added, as to a form. These stand behind what they follow, as
 * a number behind "Phone:", or before the words that an edit named, as "12" before "years old".
 */
function filledLines(old: string[], text: string, found = ''): Map<number, string> | undefined {
  const wanted: string[] = text.match(/\S+/g) ?? []
  const words = wordsIn(old)
  const filled = [...old]
  const add = (line: number, at: number, added: string) =>
    (filled[line] = filled[line].slice(0, at) + added + filled[line].slice(at))
  const isNamed = (line: number) => !!found && oneLine(old[line]).includes(oneLine(found))
  let rest = wanted.length
  for (let i = words.length - 1; i >= 0; i--) {
    const at = rest && wanted.lastIndexOf(words[i].word, rest - 1)
    if (at < 0 || !rest) return
    const added = wanted.slice(at + 1, rest).join(' ')
    const [{ line, end }, below] = [words[i], words[i + 1]]
    const isBelow = below && line !== below.line && isNamed(below.line) && !isNamed(line)
    if (added && isBelow) add(below.line, below.start, `${added} `)
    else if (added) add(line, end, ` ${added}`)
    rest = at
  }
  if (rest) add(words[0].line, words[0].start, `${wanted.slice(0, rest).join(' ')} `)
  return new Map([...filled.entries()].filter(([line, words]) => words !== old[line]))
}

/**
 * Which lines of a cell say something else, given all its words. The first has what is new, and the others what is left.
 * Whole lines go first: of the points "- bread" and "- cakes" one is taken out, and no words of both.
 */
function changedLines(old: string[], text: string): Map<number, string> {
  const whole = old.map(oneLine)
  let [first, last, rest] = [0, old.length - 1, text]
  while (first < last && `${rest} `.startsWith(`${whole[first]} `))
    rest = rest.slice(whole[first++].length).trimStart()
  while (first < last && ` ${rest}`.endsWith(` ${whole[last]}`))
    rest = rest.slice(0, rest.length - whole[last--].length).trimEnd()

  const wanted: string[] = rest.match(/\S+/g) ?? []
  const words = wordsIn(old).filter(({ line }) => line >= first && line <= last)
  const shortest = Math.min(words.length, wanted.length)
  let start = 0
  while (start < shortest && words[start].word === wanted[start]) start++
  let tail = 0
  while (tail < shortest - start && words.at(-1 - tail)!.word === wanted.at(-1 - tail)) tail++
  const gone = words.slice(start, words.length - tail)
  const added = wanted.slice(start, wanted.length - tail).join(' ')
  return new Map(
    [...new Set(gone.map(({ line }) => line))].map((line, i) => {
      const own = gone.filter((word) => word.line === line)
      const [before, after] = [old[line].slice(0, own[0].start), old[line].slice(own.at(-1)!.end)]
      return [line, !i && added ? before + added + after : before.trimEnd() + after]
    }),
  )
}
