/** Makes room for a row in a worksheet: whatever names cells below it, anywhere in the file, names them one row lower. */
import { type NewRow, shiftFormula, shiftReference } from '../rows/shift-rows.ts'
import type { Workbook } from '../workbook.ts'
import type { WorkbookNames } from '../workbook-names.ts'
import { esc } from '../write/package.ts'
import { rowStart, withEmptyRow, withoutLastRow } from './cells.ts'
import { attribute, decoded, elementOf, replaced } from './markup.ts'
import { withMerged } from './merged-cells.ts'
import type { OfficePackage } from './package.ts'
import { withOwnFormulas } from './shared-formulas.ts'

/** Besides the sheets themselves, what names their cells by the name of the sheet. */
const NAMES_SHEETS =
  /^xl\/(?:workbook\d*|worksheets\/[^/]+|charts\/[^/]+|pivotCache\/pivotCacheDefinition\d*)\.xml$/
const FORMULA =
  /(<(?:\w+:)?(?:f|formula[12]?|sqref|definedName|calculatedColumnFormula|totalsRowFormula|FmlaLink|FmlaRange)\b[^>]*(?<!\/)>)([^<]+)/g
const TAG = /<(?:\w+:)?(\w+)\b[^>]*\s(?:ref|sqref|activeCell|fmlaLink|fmlaRange)=[^>]*>/g
const REFERENCES = /(\s(?:ref|sqref|activeCell|fmlaLink|fmlaRange)=)(["'])([^"']*)\2/g
/** What covers a list, and grows with it. Merged cells, links and notes stay as large as they are. */
const COVERS =
  /^(?:conditionalFormatting|dataValidation|autoFilter|sortState|sortCondition|protectedRange|ignoredError|table|worksheetSource)$/
const CELL_FORMULA = /(<(?:\w+:)?f\b[^>]*>)([^<]+)/g
/** The number of a row, and its cells' names. */
const NUMBERED = /(<(?:\w+:)?(?:row|c)\b[^>]*?\sr=["'][A-Z]*)(\d+)/g

export function insertRow(
  file: OfficePackage,
  { name, part }: Workbook['sheets'][number],
  { tables }: WorkbookNames,
  newRow: NewRow,
): void {
  const { at } = newRow
  const isNamed = (sheet = '') => sheet.toLowerCase() === name.toLowerCase()
  const isOwn = (sheet?: string) => !sheet || isNamed(sheet)
  const change = (changed: string, rewrite: (xml: string) => string) => {
    const old = file.xml(changed)
    const xml = rewrite(old)
    if (xml !== old) file.put(changed, xml)
  }
  const shifted = (xml: string) =>
    withFormulas(withRanges(xml, newRow), (text) => shiftFormula(text, newRow, { isOwn }))

  for (const other of [...file.parts.keys()]) {
    if (other === part || !NAMES_SHEETS.test(other)) continue
    change(other, (xml) => {
      if (other.includes('pivotCache')) return withSource(xml, isNamed, newRow)
      const own = withOwnFormulas(xml, (formula) => formula.includes('!'))
      return withFormulas(own, (text) => shiftFormula(text, newRow, { isOwn: isNamed }))
    })
  }
  for (const type of ['comments', 'threadedComment', 'pivotTable', 'ctrlProp'])
    for (const other of file.targets(part, type)) change(other, shifted)
  // A table with a total ends with it: a row below is none of its own.
  for (const { part: table, sheet, range, cells } of tables.values())
    if (sheet === name && (at <= range.to.row || cells.to.row === range.to.row)) change(table, shifted)
  for (const drawing of file.targets(part, 'drawing')) change(drawing, (xml) => withAnchors(xml, at))
  for (const notes of file.targets(part, 'vmlDrawing')) change(notes, (xml) => withNotes(shifted(xml), at))
  change(part, (xml) => {
    const own = withOwnFormulas(withoutLastRow(xml), () => true)
    const { start, end } = elementOf(own, 'sheetData')!
    const below = rowStart(own, at)
    const above = at ? rowStart(own, at - 1) : below
    const moved = [
      shifted(own.slice(0, start)),
      withCellFormulas(own.slice(start, above), newRow, isOwn),
      withCellFormulas(own.slice(above, below), newRow, isOwn, at - 1),
      withNextNumbers(withCellFormulas(own.slice(below, end), newRow, isOwn)),
      shifted(own.slice(end)),
    ].join('')
    return withMerged(withEmptyRow(withBreaks(moved, at), newRow), newRow)
  })
}

const withFormulas = (xml: string, change: (formula: string) => string): string =>
  xml.replace(FORMULA, (all, tag: string, text: string) => {
    const formula = decoded(text)
    const changed = change(formula)
    return changed === formula ? all : tag + esc(changed)
  })

const withRanges = (xml: string, newRow: NewRow): string =>
  xml.replace(TAG, (tag, name: string) => {
    const own = COVERS.test(name) ? newRow : { at: newRow.at }
    return tag.replace(REFERENCES, (_, before, quote, references: string) => {
      const moved = references.split(' ').map((reference) => shiftReference(reference, own))
      return before + quote + moved.join(' ') + quote
    })
  })

function withSource(xml: string, isNamed: (sheet?: string) => boolean, newRow: NewRow): string {
  const source = elementOf(xml, 'cacheSource', 'worksheetSource')
  if (!source || !isNamed(attribute(xml, source, 'sheet'))) return xml
  return replaced(xml, source.start, source.inner, withRanges(xml.slice(source.start, source.inner), newRow))
}

/** Of a long list only what changes is written anew. `row` is the one in which the formulas stand, if it matters. */
const withCellFormulas = (xml: string, newRow: NewRow, isOwn: (sheet?: string) => boolean, row?: number) =>
  xml.replace(CELL_FORMULA, (all, tag: string, text: string) => {
    const formula = decoded(text)
    const changed = shiftFormula(formula, newRow, { isOwn, row })
    const own = tag.includes(' ref=') ? withRanges(tag, newRow) : tag
    return changed === formula && own === tag ? all : own + esc(changed)
  })

const withNextNumbers = (rows: string) =>
  rows.replace(NUMBERED, (_, before: string, row) => before + (Number(row) + 1))

/** Breaks between pages stand behind the row whose number they have. */
function withBreaks(xml: string, at: number): string {
  const breaks = elementOf(xml, 'rowBreaks')
  if (!breaks) return xml
  const moved = xml
    .slice(breaks.start, breaks.end)
    .replace(/(\sid=")(\d+)/g, (_, before, row) => before + (Number(row) + (Number(row) > at ? 1 : 0)))
  return replaced(xml, breaks.start, breaks.end, moved)
}

/** Pictures and charts below the new row move with their cells. */
const withAnchors = (xml: string, at: number): string =>
  xml.replace(
    /(<(?:\w+:)?row>)(\d+)(?=<)/g,
    (_, tag, row) => tag + (Number(row) + (Number(row) >= at ? 1 : 0)),
  )

/** The boxes of notes: each begins in one row and ends in another. */
const withNotes = (xml: string, at: number): string => {
  const moved = (row: string) => String(Number(row) + (Number(row) >= at ? 1 : 0))
  return xml
    .replace(/(<x:Row>)(\d+)/g, (_, tag, row) => tag + moved(row))
    .replace(/(<x:Anchor>)([^<]+)/g, (_, tag, text: string) => {
      const numbers = text.split(',').map((number, i) => (i === 2 || i === 6 ? moved(number) : number.trim()))
      return tag + numbers.join(', ')
    })
}
