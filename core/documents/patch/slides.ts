/** Changes titles and points of slides that somebody else made. `slide-list.ts` adds slides and takes some out. */
import { withoutBoldMarks } from '../../../common/marked-text.ts'
import { countNoun, oneLine } from '../../../common/text.ts'
import type { Op } from '../edits/operations.ts'
import { newBullets, newSlideTitle, slideIndex } from '../edits/slide-edits.ts'
import { refuse } from '../model.ts'
import { slideLines, slideParts, TITLES } from '../paragraphs.ts'
import { findLine, type Line, placeholderType, withLineText } from './lines.ts'
import { childOf, childrenOf, type Element, elementOf, elementsIn, replaced } from './markup.ts'
import type { OfficePackage } from './package.ts'
import { paragraphLike, paragraphText, withParagraphText } from './paragraph.ts'
import {
  BODIES,
  bodyIn,
  newTableApart,
  putTable,
  withMoreRows,
  withoutRow,
  withRowsAsLines,
} from './slide-tables.ts'

interface Slide {
  part: string
  /** From 1. */
  number: number
  xml: string
  /** All that the slide says. The first line is its title. */
  texts: string[]
}

export function findSlide(file: OfficePackage, op: Op): Slide {
  const parts = slideParts(file.parts)
  const titles = parts.map((part) => slideLines(file.parts.get(part))[0] ?? '')
  const index = slideIndex(op, titles)
  return {
    part: parts[index],
    number: index + 1,
    xml: file.xml(parts[index]),
    texts: slideLines(file.parts.get(parts[index])),
  }
}

function lineOf({ xml, texts, number }: Slide, index: number): Line {
  return (
    findLine(xml, texts, index) ??
    refuse(`"${texts[index]}" on slide ${number} cannot be changed here: change it in an Office program.`)
  )
}

const isInBody = (xml: string, { paragraph }: Line): boolean =>
  !paragraph ||
  [...elementsIn(xml, elementOf(xml), 'sp')].some(
    (shape) =>
      shape.start < paragraph.start &&
      shape.end > paragraph.start &&
      BODIES.includes(placeholderType(xml, shape) ?? ''),
  )

/** The paragraphs of the first placeholder of one of these types. */
function placeholderParagraphs(xml: string, types: string[]): Element[] {
  const shape = [...elementsIn(xml, elementOf(xml), 'sp')].find((shape) =>
    types.includes(placeholderType(xml, shape) ?? ''),
  )
  return paragraphsOf(xml, childOf(xml, shape, 'txBody'))
}

const paragraphsOf = (xml: string, body?: Element): Element[] =>
  body ? [...childrenOf(xml, body)].filter(({ name }) => name === 'p') : []

export function setSlideTitle(file: OfficePackage, op: Op): string {
  const slide = findSlide(file, op)
  const { part, number, xml, texts } = slide
  const title = withoutBoldMarks(newSlideTitle(op))
  const paragraphs = placeholderParagraphs(xml, TITLES)
  const isFree =
    paragraphs.length > 0 && !paragraphs.some((paragraph) => paragraphText(xml, paragraph).trim())
  // Above such a place, which nobody sees, a text box may bear the title; a point of the text does not.
  const isEmpty = isFree && (!texts.length || isInBody(xml, lineOf(slide, 0)))
  if (!isEmpty && !texts.length) refuse(`slide ${number} has no place for a title.`)
  const changed = isEmpty
    ? withParagraphText(xml, paragraphs[0], title)
    : withLineText(xml, lineOf(slide, 0), title)
  file.put(part, changed)
  return `slide ${number} title "${isEmpty ? '' : texts[0]}"->"${title}"`
}

/** Texts that stay keep their place and their look. A new one looks like the one beside it, and so does a table's row. */
export function setSlideBullets(file: OfficePackage, op: Op): string {
  const slide = findSlide(file, op)
  const { part, number, texts } = slide
  const bullets = newBullets(op).flatMap((text) => text.trim() || [])
  const hasTable = !elementsIn(slide.xml, elementOf(slide.xml), 'tbl').next().done
  const { texts: wanted, table } = hasTable
    ? { texts: withRowsAsLines(bullets), table: undefined }
    : newTableApart(bullets)
  const { start, end, items } = difference(texts.slice(1), wanted)
  const gone = texts.slice(1 + start, 1 + end).map((_, i) => lineOf(slide, 1 + start + i))
  let xml = items.length > gone.length ? withMore(slide, end, items.slice(gone.length)) : slide.xml
  for (const [i, line] of [...gone.entries()].reverse())
    xml = i < items.length ? withLineText(xml, line, items[i]) : withoutLine(xml, line)
  file.put(part, xml)
  if (table && !bodyIn(slide.xml)) refuse(`slide ${number} has no place for a table: add a slide for it.`)
  if (table) putTable(file, part, table, wanted.length)
  const told = [
    (wanted.length || !table) && countNoun(wanted.length, hasTable ? 'line' : 'bullet'),
    table && `a table of ${countNoun(table.rows.length, 'row')}`,
  ]
  return `slide ${number} has ${told.filter(Boolean).join(' and ')}`
}

/** What to exchange in a list, from `start` to `end`, to get another. */
function difference(old: string[], wanted: string[]): { start: number; end: number; items: string[] } {
  const isSame = (a = '', b = '') => oneLine(a) === oneLine(b)
  const shortest = Math.min(old.length, wanted.length)
  let start = 0
  while (start < shortest && isSame(old[start], wanted[start])) start++
  let tail = 0
  while (tail < shortest - start && isSame(old.at(-1 - tail), wanted.at(-1 - tail))) tail++
  return { start, end: old.length - tail, items: wanted.slice(start, wanted.length - tail) }
}

/** More bullets behind the one before `end`, or before the first. */
function withMore(slide: Slide, end: number, items: string[]): string {
  const { xml, number, texts } = slide
  const hasBullets = texts.length > 1
  const line = hasBullets ? lineOf(slide, Math.max(1, end)) : undefined
  if (line?.cells && items.every((text) => text.includes('\t'))) return withMoreRows(xml, line, items)
  if (line?.cells)
    refuse(
      `slide ${number} has a table there. Give each of its rows with a tab between the cells, as in "${line.text}", or add a slide for the rest.`,
    )
  const beside = line ? line.paragraph : placeholderParagraphs(xml, BODIES)[0]
  if (!beside) refuse(`slide ${number} has no place for more bullets there: add a slide for them.`)
  const added = items.map((text) => paragraphLike(xml, beside, text)).join('')
  if (!hasBullets) return replaced(xml, beside.start, beside.end, added)
  const at = end ? beside.end : beside.start
  return replaced(xml, at, at, added)
}

function withoutLine(xml: string, line: Line): string {
  const { paragraph } = line
  if (!paragraph) return withoutRow(xml, line)
  const bodies = [...elementsIn(xml, elementOf(xml), 'txBody')]
  const body = bodies.find(({ start, end }) => start < paragraph.start && end > paragraph.start)
  // A shape without any paragraph is none.
  if (paragraphsOf(xml, body).length === 1) return withParagraphText(xml, paragraph, '')
  return replaced(xml, paragraph.start, paragraph.end, '')
}
