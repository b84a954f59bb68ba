import {
  type Cell,
  cellRef,
  cellText,
  type DocumentIr,
  type DocumentSheet,
} from '../../../common/documents.ts'
import { sum } from '../../../common/numbers.ts'
import { breather } from '../../system/breather.ts'
import { withDayNames } from '../calculated-days.ts'
import { soundFormula } from '../formulas/formula-grammar.ts'
import { writtenFormula } from '../formulas/formulas.ts'
import { isSpilling } from '../formulas/later-functions.ts'
import { tablesBelow } from '../header-row.ts'
import { freeSheetName } from '../model.ts'
import { widthOf } from '../outline.ts'
import { isFilled } from '../rows/sheet-lists.ts'
import { STYLE_NUMBERS, STYLE_SHEET, type Style } from './cell-styles.ts'
import { linesOf, looksOf, widthFor } from './column-looks.ts'
import { lettersIn } from './letters.ts'
import {
  esc,
  frontParts,
  legalText,
  NAMESPACES,
  officeType,
  type PackagePart,
  packOffice,
  type Relationship,
  relationships,
} from './package.ts'
import { cellsAsShown, type ShownCell } from './shown-cells.ts'

const MAIN = 'xl/workbook.xml'
const SPREADSHEET = `xmlns="${NAMESPACES.spreadsheet}"`

/** What stands above this cell stays in sight. */
const frozenAbove = (rows: number, cell = cellRef(rows, 0)) =>
  `<sheetViews><sheetView workbookViewId="0"><pane ySplit="${rows}" topLeftCell="${cell}" activePane="bottomLeft" state="frozen"/>` +
  `<selection pane="bottomLeft" activeCell="${cell}" sqref="${cell}"/></sheetView></sheetViews>`

/** Points. */
const LINE_HEIGHT = 15
const MAX_ROW_HEIGHT = 409
const TITLE_HEIGHT = ' ht="24" customHeight="1"'

/** Characters that an upright page holds in a line. */
const UPRIGHT_PAGE = 100
/** Up to this width a sheet is printed on the width of one page and can still be read. */
const SHRUNK_PAGE = 220

/** Says of a cell that its result may fill others. */
const SPILLS =
  `<metadata ${SPREADSHEET} xmlns:x="http://schemas.microsoft.com/office/spreadsheetml/2017/dynamicarray">` +
  '<metadataTypes count="1"><metadataType name="XLDAPR" minSupportedVersion="120000" copy="1" pasteAll="1" pasteValues="1" merge="1" splitFirst="1" rowColShift="1" clearFormats="1" clearComments="1" assign="1" coerce="1" cellMeta="1"/></metadataTypes>' +
  '<futureMetadata name="XLDAPR" count="1"><bk><extLst><ext uri="{bdbb8cdc-fa1e-496e-a857-3c3f30c029c3}"><x:dynamicArrayProperties fDynamic="1" fCollapsed="0"/></ext></extLst></bk></futureMetadata>' +
  '<cellMetadata count="1"><bk><rc t="1" v="0"/></bk></cellMetadata></metadata>'

/** What the sheets of one workbook share while they are written. */
interface Writing {
  /** Each text is stored once; cells name it by its number. */
  strings: Map<string, number>
  renamed: Map<string, string>
  hasSpills: boolean
  cellsOf: ReturnType<typeof cellsAsShown>
  breathe(): Promise<void>
}

export async function renderXlsx({ title, sheets: given }: DocumentIr): Promise<Uint8Array> {
  const sheets = withDayNames(given)
  const names = legalNames(sheets.map(({ name }) => name))
  // Of two sheets of one name, formulas mean the first.
  const renamed = new Map(sheets.map(({ name }, i) => [name.toLowerCase(), names[i]] as const).reverse())
  const writing: Writing = {
    strings: new Map(),
    renamed,
    hasSpills: false,
    cellsOf: cellsAsShown(sheets),
    breathe: breather(),
  }
  const worksheets: PackagePart[] = []
  for (const [i, sheet] of sheets.entries())
    worksheets.push(part(`worksheets/sheet${i + 1}`, 'worksheet', await worksheet(sheet, writing)))

  return packOffice([
    ...frontParts(MAIN, title),
    part('workbook', 'sheet.main', workbook(names)),
    relationships(MAIN, [
      ...names.map((_, i): Relationship => ['worksheet', `worksheets/sheet${i + 1}.xml`]),
      ['styles', 'styles.xml', 'rIdS'],
      ['sharedStrings', 'sharedStrings.xml', 'rIdSS'],
      ...(writing.hasSpills ? [['sheetMetadata', 'metadata.xml', 'rIdM'] satisfies Relationship] : []),
    ]),
    ...(writing.hasSpills ? [part('metadata', 'sheetMetadata', SPILLS)] : []),
    part('styles', 'styles', STYLE_SHEET),
    ...worksheets,
    part('sharedStrings', 'sharedStrings', await sharedStrings(writing)),
  ])
}

const part = (name: string, type: string, xml: string): PackagePart => ({
  name: `xl/${name}.xml`,
  type: officeType(`spreadsheetml.${type}`),
  xml,
})

/** Office programs call a file damaged that has a sheet "Q1/Q2", or two of one name. */
function legalNames(names: string[]): string[] {
  const taken = new Set<string>()
  return names.map((own, i) => {
    const plain = legalText(own).replace(/[/\\?*[\]:]/g, '-')
    const base = plain.replace(/[\t\r\n]/g, ' ').replace(/^'+|'+$/g, '') || `Sheet${i + 1}`
    return freeSheetName(base, taken)
  })
}

function workbook(names: string[]): string {
  const sheets = names.map((name, i) => `<sheet name="${esc(name)}" sheetId="${i + 1}" r:id="rId${i + 1}"/>`)
  return (
    `<workbook ${SPREADSHEET} xmlns:r="${NAMESPACES.relationships}"><bookViews><workbookView/></bookViews>` +
    `<sheets>${sheets.join('')}</sheets><calcPr fullCalcOnLoad="1"/></workbook>`
  )
}

async function worksheet(sheet: DocumentSheet, writing: Writing): Promise<string> {
  const { rows } = sheet
  const tables = tablesBelow(rows)
  const [{ header }, ...others] = tables
  const columns = Array.from({ length: widthOf(rows) }, (_, col) => col)
  // Behind a blank corner even a text alone names its column.
  const hasCorner = !isFilled(rows[header]?.[0]) && isFilled(rows[header + 1]?.[0])
  const lastTitle = hasCorner ? header - 1 : header
  const isTitle = (row: number) =>
    (row <= lastTitle || others.some(({ start, header }) => row === start && row < header)) &&
    columns.length > 1 &&
    isAlone(rows[row]) &&
    !rows[row - 1]?.some(isFilled)
  const lastEntry = rows.findLastIndex((cells) => cells.some(isFilled) && !isAlone(cells))
  const isAround = (row: number) => row < header || (lastEntry > header && row > lastEntry)
  const looks: Style[][] = []
  const widths: number[] = []
  const shown: ShownCell[][] = []
  for (const col of columns) {
    const cells = writing.cellsOf(sheet, col)
    shown.push(cells)
    // A text above the table or below it runs over the next column where that is empty, up to the end of a page.
    const runsOver = ({ v }: ShownCell, row: number) =>
      typeof v === 'string' &&
      !isFilled(rows[row][col + 1]) &&
      (isTitle(row) || (isAround(row) && !v.includes('\n') && lettersIn(v) <= UPRIGHT_PAGE))
    const own = tables.flatMap(({ start, header }, i) =>
      looksOf(cells.slice(start, tables[i + 1]?.start), header - start, col === 0),
    )
    // Left of the first column there is no room for it.
    const isCut = (look: Style) => look === 'wrapped' || (look === 'plainAtEnd' && col === 0)
    looks.push(own.map((look, row) => (isCut(look) && runsOver(cells[row], row) ? 'plain' : look)))
    widths.push(widthFor(cells, (row) => (runsOver(cells[row], row) ? 'title' : own[row])))
    await writing.breathe()
  }
  let data = ''
  for (const [row, cells] of rows.entries()) {
    const written = cells.map((cell, col) => {
      const look = isTitle(row) ? 'title' : looks[col][row]
      const own = cell.f ? { ...cell, v: shown[col][row].v ?? '' } : cell
      return cellXml(own, cellRef(row, col), STYLE_NUMBERS.get(look)!, writing)
    })
    const wrapped = cells.filter((_, col) => looks[col][row] === 'wrapped')
    data += `<row r="${row + 1}"${isTitle(row) ? TITLE_HEIGHT : heightOf(wrapped)}>${written.join('')}</row>`
    await writing.breathe()
  }

  const end = cellRef(Math.max(rows.length - 1, 0), Math.max(columns.length - 1, 0))
  const cols = widths.map(
    (width, i) => `<col min="${i + 1}" max="${i + 1}" width="${width}" customWidth="1"/>`,
  )
  const width = sum(widths)
  const hasFilter = rows.length > header + 1 && columns.length > 1 && !isTitle(header)
  return [
    `<worksheet ${SPREADSHEET}>`,
    width <= SHRUNK_PAGE ? '<sheetPr><pageSetUpPr fitToPage="1"/></sheetPr>' : '',
    `<dimension ref="A1:${end}"/>${frozenAbove(header + 1)}<sheetFormatPr defaultRowHeight="${LINE_HEIGHT}"/>`,
    cols.length ? `<cols>${cols.join('')}</cols>` : '',
    `<sheetData>${data}</sheetData>`,
    hasFilter ? `<autoFilter ref="${cellRef(header, 0)}:${end}"/>` : '',
    `<pageSetup fitToHeight="0" orientation="${width > UPRIGHT_PAGE ? 'landscape' : 'portrait'}"/></worksheet>`,
  ].join('')
}

const isAlone = (cells: Cell[]) => cells.filter(isFilled).length === 1

/** Not every program makes room for a text of several lines by itself. */
function heightOf(cells: Cell[]): string {
  const lines = Math.max(...cells.map(linesOf))
  return lines > 1 ? ` ht="${Math.min(lines * LINE_HEIGHT, MAX_ROW_HEIGHT)}" customHeight="1"` : ''
}

function cellXml(cell: Cell, ref: string, style: number, writing: Writing): string {
  const { strings, renamed } = writing
  const { v, f } = cell
  const start = `<c r="${ref}" s="${style}"`
  const number = Number.isFinite(v) ? `<v>${v}</v>` : ''
  const sound = f && soundFormula(f)
  if (sound) {
    const formula = esc(writtenFormula(sound, (sheet) => renamed.get(sheet.toLowerCase())))
    const [type, result] = resultOf(v)
    if (!isSpilling(sound)) return `${start}${type}><f>${formula}</f>${result}</c>`
    writing.hasSpills = true
    return `${start} cm="1"><f t="array" ref="${ref}">${formula}</f></c>`
  }
  if (number && !f) return `${start}>${number}</c>`
  if (typeof v === 'boolean') return `${start} t="b"><v>${Number(v)}</v></c>`
  const text = cellText(cell)
  if (!text) return `${start}/>`
  if (!strings.has(text)) strings.set(text, strings.size)
  return `${start} t="s"><v>${strings.get(text)}</v></c>`
}

/** Phones and previews calculate nothing. An unknown result is the empty text: some programs would show a stored 0. */
function resultOf(v: Cell['v']): [type: string, result: string] {
  if (typeof v === 'boolean') return [' t="b"', `<v>${Number(v)}</v>`]
  return v === '' ? ['', ''] : typeof v === 'string' ? [' t="str"', `<v>${esc(v)}</v>`] : ['', `<v>${v}</v>`]
}

async function sharedStrings({ strings, breathe }: Writing): Promise<string> {
  let items = ''
  for (const text of strings.keys()) {
    // `_x0041_` would be read as "A".
    items += `<si><t xml:space="preserve">${esc(text).replace(/_(?=x[\da-f]{4}_)/gi, '_x005F_')}</t></si>`
    await breathe()
  }
  return `<sst ${SPREADSHEET} count="${strings.size}" uniqueCount="${strings.size}">${items}</sst>`
}
