import { Calculator } from '../formulas/calculator.ts'
import { withTableNames } from '../formulas/in-cells.ts'
import { Places, readersOf, type SheetCell, staleResults } from '../formulas/stale-results.ts'
import { tellResults } from '../formulas/tell-results.ts'
import { mainPart } from '../references.ts'
import { shownNumber } from '../shown-number.ts'
import type { Workbook } from '../workbook.ts'
import { type WorkbookNames, workbookNames } from '../workbook-names.ts'
import { esc } from '../write/package.ts'
import { rangeOf, withoutResults } from './cells.ts'
import { childOf, decoded, elementOf, replaced, withAttribute } from './markup.ts'
import type { OfficePackage } from './package.ts'
import { arraysOf } from './shared-formulas.ts'

/** A formula as `SUBTOTAL(109,[Qty])`, with what stands before it and its cell. */
const PART_OF_TABLE = /(<c r="(\w+)"[^>]*><f[^>]*>)([^<]*\[[^<]*)/g
/** A cell with a formula of its own that has no result, and its name. */
const OPEN =
  /(<c r="(\w+)"(?![^>]*\st=)[^>]*><f\b(?![^>]*\st="(?:array|dataTable)")[^>]*(?:\/>|>[^<]*<\/f>))(?=<\/c>)/g
/** What a cell says of a result that is no number. */
const MARKS = new Map([
  ['text', ' t="str"'],
  ['boolean', ' t="b"'],
])

interface Changes {
  changed: SheetCell[]
  emptied: SheetCell[]
  /** Among the changed cells some hold a formula, or did. */
  hasFormulas: boolean
}

/**
 * Puts the new results in place of those that a change made wrong: a phone, or the preview of a mail, shows a file without
 * calculating it. What is unknown here stays empty. Gives what is to be said of that.
 */
export function calculateAnew(
  file: OfficePackage,
  workbook: Workbook,
  { changed, emptied, hasFormulas }: Changes,
): string {
  const main = mainPart(file.parts, 'xl/workbook.xml')
  const arrays = workbook.sheets.map(({ part }) => (file.has(part) ? arraysOf(file.xml(part)) : []))
  const names = workbookNames(file.parts, workbook)
  const stale = staleResults(workbook, changed, { names, arrays })
  const readers = readersOf(workbook, emptied, names)
  const was = resultsOf(workbook, readers)
  for (const sheet of stale.sheets()) {
    const { part, name } = workbook.sheets[sheet]
    const xml = withoutResults(file.xml(part), (place) => stale.has({ sheet, ...place }))
    const named = xml.replace(PART_OF_TABLE, (_, start, ref, formula) => {
      const place = { sheet: name, ...rangeOf(ref).from }
      return start + esc(withTableNames(decoded(formula), names, place))
    })
    file.put(part, named)
  }
  const sheets = new Set([...stale.sheets(), ...changed.map(({ sheet }) => sheet)])
  const open = storeResults(file, workbook, names, sheets)
  const own = new Places(changed)
  const told = tellResults(workbook.sheets, {
    readers,
    was,
    now: resultsOf(workbook, readers),
    open: open.filter((place) => stale.has(place) || own.has(place)),
  })
  if (!hasFormulas && !stale.sheets().length) return told
  // The calculation chain lists the cells with formulas.
  const chain = hasFormulas && file.references(main).find(({ type }) => type === 'calcChain')
  if (chain) file.unrefer(main, chain.id)
  file.put(main, withFullCalculation(file.xml(main)))
  return told
}

/** What the file has now as the results of these formulas. */
function resultsOf(workbook: Workbook, formulas: SheetCell[]) {
  const wanted = new Places(formulas)
  const results = new Map<string, string>()
  const keyOf = ({ sheet, row, col }: SheetCell) => [sheet, row, col].join()
  for (const sheet of wanted.sheets())
    workbook.readRows(workbook.sheets[sheet].part, (cells, row) => {
      for (const { column: col, value, isPending } of cells) {
        const place = { sheet, row, col }
        if (!isPending && wanted.has(place)) results.set(keyOf(place), shownNumber(value))
      }
    })
  return (formula: SheetCell) => results.get(keyOf(formula))
}

/** Gives the formulas whose results are unknown. */
function storeResults(
  file: OfficePackage,
  workbook: Workbook,
  names: WorkbookNames,
  sheets: Set<number>,
): SheetCell[] {
  const calculator = new Calculator(workbook, names)
  const open: SheetCell[] = []
  for (const sheet of sheets) {
    const { part, name } = workbook.sheets[sheet]
    const withResult = (cell: string, _: string, ref: string) => {
      const { row, col } = rangeOf(ref).from
      // Where days count from another year, a result may be one of them.
      const result = !workbook.lateStart && calculator.result(name, row, { column: col, type: 'number' })
      if (!result) open.push({ sheet, row, col })
      // Where nothing else has a result, a stored 0 is taken for one that is still to come.
      if (!result || (result.value === '0' && !workbook.hasResults)) return cell
      return `<c${MARKS.get(result.type) ?? ''}${cell.slice(2)}<v>${esc(result.value)}</v>`
    }
    file.put(part, file.xml(part).replace(OPEN, withResult))
  }
  return open
}

/** Behind the first of these that is there, the settings for calculating have their place. */
const BEFORE_SETTINGS = ['definedNames', 'externalReferences', 'functionGroups', 'sheets']

function withFullCalculation(xml: string): string {
  const settings = elementOf(xml, 'calcPr')
  if (settings) return withAttribute(xml, settings, 'fullCalcOnLoad', 1)
  const root = elementOf(xml)!
  const before = BEFORE_SETTINGS.map((name) => childOf(xml, root, name)).find(Boolean)
  return before ? replaced(xml, before.end, before.end, `<${root.prefix}calcPr fullCalcOnLoad="1"/>`) : xml
}
