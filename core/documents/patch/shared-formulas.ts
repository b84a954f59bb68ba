/** Formulas that stand in one cell for several. */
import { cellRef } from '../../../common/documents.ts'
import { moveFormula } from '../formulas/formulas.ts'
import { refuse } from '../model.ts'
import { esc } from '../write/package.ts'
import { type CellPlace, findCell, holds, type Range, rangeOf, rangeText, rowMarkup } from './cells.ts'
import { childOf, decoded, wordingOf } from './markup.ts'

/** A formula that fills a range, or a table of results. */
const ARRAY = /<(?:\w+:)?f\b[^>]*\bt="(?:array|dataTable)"[^>]*>/g

/** The ranges that one formula in their first cell fills. */
export const arraysOf = (xml: string): Range[] =>
  (xml.match(ARRAY) ?? [])
    .map((tag) => rangeOf(/\sref="([^"]*)"/.exec(tag)?.[1] ?? ''))
    .filter(({ from }) => from.row >= 0)

const SHARED =
  /(<(?:\w+:)?c\b[^>]*\br="([A-Z]+\d+)"[^>]*>\s*)<(\w+:)?f\b([^>]*\bt="shared"[^>]*?)(?:\/>|>([^<]*)<\/(?:\w+:)?f>)/g

/** The worksheet with a formula of its own in each cell that shares one of these. */
export function withOwnFormulas(xml: string, isMeant: (formula: string) => boolean): string {
  if (!xml.includes('"shared"')) return xml
  const first = new Map<string, { formula: string; row: number; col: number }>()
  return xml.replace(SHARED, (all, before, name, prefix = '', attributes, text = '') => {
    const id = /\bsi="(\d+)"/.exec(attributes)?.[1] ?? ''
    const { from } = rangeOf(name)
    if (text) first.set(id, { formula: decoded(text), ...from })
    const shared = first.get(id)
    if (!shared || !isMeant(shared.formula)) return all
    const own = moveFormula(shared.formula, from.row - shared.row, from.col - shared.col)
    return `${before}<${prefix}f>${esc(own)}</${prefix}f>`
  })
}

/** The worksheet as it must be before that cell is written over: cells that use its formula get their own. */
export function withoutSharing(xml: string, { row, col }: CellPlace): string {
  const array = arraysOf(xml).find((range) => holds(range, { row, col }))
  const isWhole = array && array.from.row === array.to.row && array.from.col === array.to.col
  if (array && !isWhole)
    refuse(
      `${cellRef(row, col)} belongs to one formula for all of ${rangeText(array)}, which changes only as a whole.`,
    )

  const line = rowMarkup(xml, row)
  const cell = line && findCell(line, col)
  const formula = cell && childOf(line, cell, 'f')
  const text = formula && wordingOf(line, formula)
  return text ? withOwnFormulas(xml, (shared) => shared === text) : xml
}
