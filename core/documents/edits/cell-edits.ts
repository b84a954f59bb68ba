/** Which cell an edit means, and what stands in it afterwards. */
import { type Cell, cellRef, dayNumber, dayText } from '../../../common/documents.ts'
import { isRecord } from '../../../common/records.ts'
import { asText } from '../../../common/text.ts'
import { DAY } from '../../../common/time.ts'
import type { DecimalSign } from '../../../common/written/numbers.ts'
import { readTime } from '../../../common/written/times.ts'
import { readsItself } from '../formulas/circles.ts'
import { listOf, normCell, parseRef, refuse } from '../model.ts'
import type { CellPlace } from '../patch/cells.ts'
import type { SheetRows } from '../rows/sheet-lists.ts'
import { readWrittenDays, writtenAmount } from '../written-cells.ts'
import type { Op } from './operations.ts'

/** The sheet of that name, or of that place in the list. */
export function findNamed<T extends { name: string }>(sheets: T[], ref: unknown): T {
  const wanted = asText(ref)
  const named = sheets.find(({ name }) => name.toLowerCase() === wanted.toLowerCase())
  const names = sheets.map(({ name }) => name).join(', ')
  return named ?? sheets[Number(wanted)] ?? refuse(`no sheet "${wanted}". Sheets: ${names}.`)
}

const SHEET_AND_CELL = /^(?:'((?:[^']|'')+)'|([^!]+))!([^!]+)$/

/** Which cell is meant. It may name its sheet too, as `Budget!B3`. */
export function cellPlace(op: Op): { sheet: unknown; row: number; col: number } {
  const [, quoted, bare, cell] = SHEET_AND_CELL.exec(asText(op.cell).trim()) ?? []
  const { row, col } = op.cell
    ? parseRef(cell ?? op.cell)
    : { row: Number(op.row) - 1, col: Number(op.col) - 1 }
  if (![row, col].every((place) => place >= 0 && Math.floor(place) === place))
    refuse('set_cell needs a cell like B3, or row and col.')
  return { sheet: op.sheet ?? op.sheetName ?? quoted?.replaceAll("''", "'") ?? bare, row, col }
}

/**
 * What stands in a cell after an edit. Models write numbers and dates as texts: where one replaces a number or a
 * date, or continues a column of them, or formulas calculate with it, it becomes one that they can use.
 */
export function newCell(op: Op, old: Cell, above: Cell | undefined, isCalculated: () => boolean): Cell {
  const value = op.value ?? op.v
  const f = op.formula ?? op.f
  if (f != null) {
    const cell = normCell({ v: value ?? 0, f, numFmt: op.numFmt })
    return cell.f
      ? shownLike(old, cell)
      : refuse(`${f} is no formula. Write it as in English Excel, such as =SUM(B2:B5).`)
  }
  const isEmpty = old.v === '' && !old.f
  // A template shows a day there before it has one.
  const like = isEmpty ? (old.fmt ? { ...old, v: 0 } : above) : old
  const text = typeof value === 'string' ? value.trim() : ''
  const typed =
    (like && typedCell(text, like)) ?? (isAmount(text) && isCalculated() ? calculableCell(text) : undefined)
  return shownLike(like, typed ?? normCell(value), like === above)
}

/** Whether formulas that read the cell miss something now. */
export const isEmptied = (old: Cell, { v, f }: Cell): boolean =>
  v === '' && !f && (!!old.f || typeof old.v === 'number')

/** A total that takes in its own cell has no result. */
export function checkOwnCell({ f }: Cell, place: CellPlace, areasOf: SheetRows['areasOf']): void {
  if (f && readsItself(f, place, areasOf))
    refuse(
      `"${f}" in ${cellRef(place.row, place.col)} would read itself. Name other cells, or give the result.`,
    )
}

/** Where a number or a formula takes the place of a number, 0.15 stays 15%. */
function shownLike(old: Cell | undefined, cell: Cell, isAbove = false): Cell {
  const { v } = cell
  if (typeof old?.v !== 'number' || typeof v !== 'number' || !old.numFmt || old.fmt !== cell.fmt) return cell
  const isOver = old.numFmt.includes('%') && !cell.numFmt && Math.abs(old.v) <= 1 && Math.abs(v) > 1
  if (!isOver) return { numFmt: old.numFmt, ...cell }
  // Below a rate that is calculated may stand an amount.
  if (isAbove && old.f) return cell
  const shown = Math.round(v * 10_000) / 100
  return refuse(`${v} would be shown as ${shown}%. Give "${v}%" or "${shown}%".`)
}

/** A cell of a new row, given as a value or as a record, where `old` is empty. */
export const newRowCell = (
  value: unknown,
  old: Cell,
  above: Cell | undefined,
  isCalculated: () => boolean,
): Cell => (isRecord(value) ? normCell(value) : newCell({ value }, old, above, isCalculated))

export const givenRow = (op: Op): unknown[] =>
  listOf(op.row ?? op.values ?? op.cells ?? [], 'add_row needs a row array.')

/** Half of Europe writes thirteen hundred like that. */
const THOUSANDS = /^[+-]?[1-9]\d{0,2}\.\d{3}$/
/** An amount with a currency or separators, which mean one thing here and another there. 00123 is a code. */
const WRITTEN_NUMBER = /^[-+$€£¥\s]*(?!0\d)\d{1,3}([.,' ]?\d{3})*([.,]\d+)?[%$€£¥\s]*$/
/** A day whose month stands here in one place and there in another. */
const WRITTEN_DAY = /^\d{1,4}([./-])\d{1,2}\1\d{1,4}\.?$/
const MOMENT = /^(?=\d)(\d{4}-\d\d-\d\d)?[ T]?(?:(\d\d?):(\d\d)(?::(\d\d))?)?$/

/** A text as what it would become for somebody who typed it where `like` stands; nothing when it stays a text. */
function typedCell(text: string, { v, fmt, numFmt = '' }: Cell): Cell | undefined {
  if (typeof v === 'boolean')
    return /^(true|false)$/i.test(text) ? { v: text.toLowerCase() === 'true' } : undefined
  if (typeof v !== 'number' || !text) return
  const showsTime = /h/i.test(numFmt)
  const moment = fmt === 'date' || showsTime ? momentIn(text) : undefined
  // Below a day that heads its column, "08:00" would read 0.33.
  if (moment !== undefined && (moment >= 1 || showsTime))
    return { v: moment, ...(moment >= 1 && fmt && { fmt }) }
  const day: Cell = { v: text }
  if (fmt) readWrittenDays([day])
  if (day.fmt) return { v: day.v, fmt }
  if (fmt && WRITTEN_DAY.test(text))
    refuse(`"${text}" would be a text among dates. Give the day as 2026-12-31.`)
  checkThousands(text)
  const amount = text.endsWith('%') && !numFmt.includes('%') ? undefined : writtenAmount(text)
  if (amount) return { v: amount.v }
  checkAmount(text)
}

/** A text with which formulas calculate: they would pass over an amount in it. `usual` is the sign before decimals. */
export function calculableCell(text: string, usual?: DecimalSign): Cell | undefined {
  const seconds = readTime(text)
  if (seconds !== undefined)
    return { v: (seconds * 1000) / DAY, numFmt: /:.*:/.test(text) ? '[hh]:mm:ss' : '[hh]:mm' }
  const amount = writtenAmount(text, usual)
  if (amount) return amount
  checkThousands(text)
  checkAmount(text)
}

const isAmount = (text: string) => !!writtenAmount(text) || WRITTEN_NUMBER.test(text)

function checkAmount(text: string): void {
  if (WRITTEN_NUMBER.test(text))
    refuse(`"${text}" would be a text among numbers. Give the bare number, such as 1234.5.`)
}

export function checkThousands(text: string): void {
  if (!THOUSANDS.test(text)) return
  const [fraction, whole] = [`${text}0`, text.replace('.', '')]
  refuse(
    `"${text}" may mean two numbers. Give it as a number and not as a text, or as ${fraction} or ${whole}.`,
  )
}

function momentIn(text: string): number | undefined {
  const found = MOMENT.exec(text)
  if (!found) return
  const [, day, ...time] = found
  if (day && dayText(dayNumber(day)) !== day) refuse(`${day} is no day of the calendar.`)
  const [hours, minutes, seconds] = time.map((part) => Number(part ?? 0))
  return (day ? dayNumber(day) : 0) + ((hours * 60 + minutes) * 60 + seconds) * (1000 / DAY)
}
