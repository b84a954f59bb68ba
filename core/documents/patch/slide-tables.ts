/** Tables on the slides of a presentation that somebody else made. Models write their rows as in a chat, with bars. */
import { isTableRow } from '../../../common/markdown.ts'
import { withTabs } from '../edits/rows-and-points.ts'
import { refuse } from '../model.ts'
import { mainPart } from '../references.ts'
import type { Box } from '../write/shapes.ts'
import { slideTable, THEME_LOOKS } from '../write/slide-table.ts'
import { isTableStart, type Table, tablesApart } from '../write/word-table.ts'
import { type Line, placeholderType, withLineText } from './lines.ts'
import { withoutMarks } from './marked-words.ts'
import { attribute, type Element, elementOf, elementsIn, replaced, withInside } from './markup.ts'
import type { OfficePackage } from './package.ts'
import { rowAround } from './table-rows.ts'

export const BODIES = ['body', 'obj', 'subTitle']

/** Each row by itself, in whichever form a model gives them. */
const linesOf = (bullets: string[]) =>
  bullets.flatMap((text) => (isTableRow(text.split('\n')[0]) ? text.split('\n') : text))

/** The texts of a slide that has a table: a row is a line with a tab between its cells, as whoever reads the slide gets it. */
export const withRowsAsLines = (bullets: string[]): string[] =>
  tablesApart(linesOf(bullets)).flatMap((part) =>
    typeof part === 'string' ? withTabs(part) : part.rows.map((cells) => cells.map(withoutMarks).join('\t')),
  )

/** The texts of a slide, and the table that it is to have beside them. */
export function newTableApart(bullets: string[]): { texts: string[]; table?: Table } {
  const lines = linesOf(bullets)
  if (!lines.some((_, i) => isTableStart(lines.slice(i, i + 2)))) return { texts: bullets }
  const parts = tablesApart(lines)
  const [table, another] = parts.filter((part) => typeof part !== 'string')
  if (another) refuse('a slide takes one table: add a slide for the other.')
  return { texts: parts.filter((part) => typeof part === 'string'), table }
}

/** A row has an id of its own, and no share in cells that go over several. */
const OWN = /<a:extLst>(?:(?!<\/a:extLst>).)*<\/a:extLst>(?=<\/a:tr>)|\s(?:rowSpan|vMerge)="[^"]*"/gs

const cellIn = ({ cells = [] }: Line): Element => cells.find((cell) => !!cell)!

/** More rows that look like the one beside them. */
export const withMoreRows = (xml: string, beside: Line, rows: string[]): string =>
  [...rows].reverse().reduce((grown, text) => {
    const row = rowAround(xml, cellIn(beside))!
    const copy = xml.slice(row.start, row.end).replace(OWN, '')
    const added = replaced(grown, row.end, row.end, copy)
    const own = [...elementsIn(added, elementOf(added), 'tr')].find(({ start }) => start === row.end)
    return withLineText(added, { text: '', cells: [...elementsIn(added, own, 'tc')] }, text)
  }, xml)

export function withoutRow(xml: string, line: Line): string {
  const row = rowAround(xml, cellIn(line))!
  if (/\s(?:rowSpan|vMerge)="/.test(xml.slice(row.start, row.end)))
    refuse('a cell of that table goes over several rows: change it in an Office program.')
  return replaced(xml, row.start, row.end, '')
}

/** Of the slide's room, what a line of text takes above a table, and all of them together. */
const LINE_SHARE = 0.17
const MOST_ABOVE = 0.5

/** Puts a table where the points of a slide stand, below those that it keeps. */
export function putTable(file: OfficePackage, part: string, table: Table, texts: number): void {
  const { x, y, width, height } = roomOn(file, part)
  const above = Math.round(height * Math.min(texts * LINE_SHARE, MOST_ABOVE))
  const xml = texts ? file.xml(part) : withoutBody(file.xml(part))
  const tree = elementOf(xml, 'cSld', 'spTree')!
  const ids = Array.from(xml.matchAll(/<p:cNvPr [^>]*?\bid="(\d+)"/g), ([, id]) => Number(id))
  const box = { x, y: y + above, width, height: height - above }
  const rows = table.rows.map((cells) => cells.map(withoutMarks))
  const added = slideTable(Math.max(1, ...ids) + 1, { ...table, rows }, box, THEME_LOOKS)
  const after = [...elementsIn(xml, tree, 'extLst')].find(({ end }) => end === tree.innerEnd)
  file.put(part, withInside(xml, tree, after?.start ?? tree.innerEnd, added))
}

export const bodyIn = (xml: string): Element | undefined =>
  [...elementsIn(xml, elementOf(xml), 'sp')].find((shape) =>
    BODIES.includes(placeholderType(xml, shape) ?? ''),
  )

/** An empty place for a text would ask for one below the table. */
function withoutBody(xml: string): string {
  const body = bodyIn(xml)
  return body ? replaced(xml, body.start, body.end, '') : xml
}

/** What its place says, on the slide itself, in its layout or in its master; else most of the slide. */
function roomOn(file: OfficePackage, part: string): Box {
  const layouts = file.targets(part, 'slideLayout')
  for (const name of [
    part,
    ...layouts,
    ...layouts.flatMap((layout) => file.targets(layout, 'slideMaster')),
  ]) {
    const xml = file.xml(name)
    const box = boxOf(xml, bodyIn(xml))
    if (box) return box
  }
  const main = file.xml(mainPart(file.parts, 'ppt/presentation.xml'))
  const size = elementOf(main, 'sldSz')
  const [width, height] = ['cx', 'cy'].map((side) => Number(size && attribute(main, size, side)) || 9_144_000)
  return { x: width * 0.05, y: height * 0.25, width: width * 0.9, height: height * 0.65 }
}

function boxOf(xml: string, shape?: Element): Box | undefined {
  const [at, size] = ['off', 'ext'].map((name) =>
    shape ? elementsIn(xml, shape, name).next().value : undefined,
  )
  if (!at || !size) return
  const [x, y] = ['x', 'y'].map((side) => Number(attribute(xml, at, side)))
  const [width, height] = ['cx', 'cy'].map((side) => Number(attribute(xml, size, side)))
  return width && height ? { x, y, width, height } : undefined
}
