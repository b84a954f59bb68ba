/** Office programs call a file damaged that holds a formula which they cannot take apart. */

import { inEnglish } from './foreign-functions.ts'

/** What a formula names. */
interface FormulaNames {
  /** "Jan:Mar" are all from one to the other. */
  sheets: string[]
  /** Cells or formulas to which the workbook gives a name. */
  names: string[]
}

/** The sheet in front of a cell. */
export const SHEET = String.raw`(?:'(?<quoted>(?:[^'\[\]]|'')+)'|(?<bare>[\p{L}\w][\p{L}\w.]*(?::[\p{L}\w][\p{L}\w.]*)?))!`
export const sheetOf = ({ quoted, bare }: Record<string, string>) => quoted?.replaceAll("''", "'") ?? bare

export const CELL = String.raw`\$?[A-Z]{1,3}\$?\d{1,7}`
const AREA = String.raw`(?:${CELL}(?::${CELL})?|\$?[A-Z]{1,3}:\$?[A-Z]{1,3}|\$?\d+:\$?\d+)`
const NAME = String.raw`(?<name>[\p{L}_\\][\p{L}\w.\\?]*)`
const END = String.raw`(?![\p{L}\w.(!\[])`

const token = (...patterns: string[]) => new RegExp(String.raw`\s*(?:${patterns.join('|')})`, 'iuy')

const CALL = token(String.raw`[\p{L}_][\p{L}\w.]*\(`)
const OPENING = token(String.raw`\(`)
const CLOSING = token(String.raw`\)`)
const COMMA = token(',')
const SIGN = token('[-+]')
const PERCENT = token('%')
/** The colon joins functions that give cells, as in `INDEX(A:A,2):INDEX(A:A,5)`. */
const OPERATOR = token('<=', '>=', '<>', '[-+*/^&=<>]', String.raw`:(?=[a-z]+\()`)
const VALUE = token(
  '"(?:[^"]|"")*"',
  String.raw`\{[^{}]+\}`,
  `#REF!(?:${CELL})?`,
  '#(?:N/A|DIV/0!|[A-Z]+[!?])',
  String.raw`(?:\d+(?:\.\d*)?|\.\d+)(?:E[+-]?\d+)?(?![\p{L}\w.:!])`,
  `(?:${SHEET})?(?:${AREA}|${NAME})${END}`,
)
const CONSTANTS = ['TRUE', 'FALSE']

/** The names in a text that begins with "="; nothing when it is no formula. */
export function readFormula(formula: string): FormulaNames | undefined {
  const found: FormulaNames = { sheets: [], names: [] }
  /** Of the open brackets, whether they hold the arguments of a function. */
  const open: boolean[] = []
  let at = 1
  let last = ''
  const take = (pattern: RegExp) => {
    pattern.lastIndex = at
    const match = pattern.exec(formula)
    if (match) [at, last] = [pattern.lastIndex, match[0]]
    return match
  }

  let wantsValue = true
  const { length } = formula.trimEnd()
  while (at < length) {
    const mayEnd = open.length && (!wantsValue || (open.at(-1) && /[(,]$/.test(last)))
    if (mayEnd && take(CLOSING)) {
      open.pop()
      wantsValue = false
    } else if (mayEnd && take(COMMA)) wantsValue = true
    else if (!wantsValue) {
      if (take(PERCENT)) continue
      if (!take(OPERATOR)) return
      wantsValue = true
    } else if (take(CALL)) open.push(true)
    else if (take(OPENING)) open.push(false)
    else if (!take(SIGN)) {
      const { groups } = take(VALUE) ?? {}
      if (!groups) return
      const sheet = sheetOf(groups)
      if (sheet) found.sheets.push(sheet)
      else if (groups.name && !CONSTANTS.includes(groups.name.toUpperCase())) found.names.push(groups.name)
      wantsValue = false
    }
  }
  return wantsValue || open.length ? undefined : found
}

const ASIDE = /("(?:[^"]|"")*"|'(?:[^']|'')*'|\{[^{}]*\})/

const DECIMAL_COMMA = /(?<![\p{L}$\d])(\d+),(?=\d)/gu

/**
 * The formula as files hold it; nothing when it is none. With semicolons between the arguments, as people in half of
 * Europe write them, a comma is a decimal point.
 */
export function soundFormula(formula: string): string | undefined {
  const pieces = formula.split(ASIDE)
  const isForeign = pieces.some((piece, i) => i % 2 === 0 && piece.includes(';'))
  const withCommas = (piece: string) => piece.replace(DECIMAL_COMMA, '$1.').replaceAll(';', ',')
  const own = pieces.map((piece, i) => {
    if (i % 2) return piece
    return inEnglish(isForeign ? withCommas(piece) : piece)
  })
  const sound = own.join('')
  return readFormula(sound) && sound
}
