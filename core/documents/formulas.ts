import { colIndex, colName } from '../../common/documents.ts'

/** A text in a formula, or the quoted name of a sheet. */
const QUOTED = /("(?:[^"]|"")*"|'(?:[^']|'')*')/

const COLUMN = String.raw`\$?[A-Z]{1,3}`
const ROW = String.raw`\$?\d+`
/** A cell, whole columns or whole rows; not a function such as LOG10 and not a sheet such as Q1. */
const REFERENCE = new RegExp(
  String.raw`(?<![\p{L}\w.$\[])(?:${COLUMN}${ROW}|${COLUMN}:${COLUMN}|${ROW}:${ROW})(?![\p{L}\w.(!\]])`,
  'gu',
)

/** Functions of later years, which a file must mark as such: unmarked, Excel shows #NAME? for them. */
const LATER_FUNCTION =
  /(?<![\w.])(?:XLOOKUP|XMATCH|IFS|IFNA|SWITCH|MAXIFS|MINIFS|CONCAT|TEXTJOIN|TEXTBEFORE|TEXTAFTER|DAYS|ISOWEEKNUM|XOR|STDEV\.[SP]|VAR\.[SP]|RANK\.EQ|MODE\.SNGL|(?:PERCENTILE|QUARTILE)\.(?:INC|EXC))(?=\()/gi

/** Changes what stands outside of quotes, and what stands in them, each by its own rule. */
const rewrite = (formula: string, bare: (text: string) => string, quoted = (text: string) => text) =>
  formula
    .split(QUOTED)
    .map((piece, i) => (i % 2 ? quoted(piece) : bare(piece)))
    .join('')

/** The formula as it reads when it is copied so many rows down and columns across. */
export function moveFormula(formula: string, rows: number, columns: number): string {
  const move = (place: string) => {
    if (place.startsWith('$')) return place
    return /\d/.test(place) ? String(Number(place) + rows) : colName(colIndex(place) + columns)
  }
  return rewrite(formula, (text) =>
    text.replace(REFERENCE, (reference) => reference.replace(/\$?(?:[A-Z]+|\d+)/g, move)),
  )
}

/** A formula as a file holds it. `renamed` has the sheets that bear another name there, by their own in lower case. */
export function writtenFormula(formula: string, renamed: Map<string, string>): string {
  return rewrite(
    formula.slice(1),
    (text) => text.replace(LATER_FUNCTION, (name) => `_xlfn.${name.toUpperCase()}`),
    (text) => {
      const name = text.startsWith("'") && renamed.get(text.slice(1, -1).replaceAll("''", "'").toLowerCase())
      return name ? `'${name.replaceAll("'", "''")}'` : text
    },
  )
}
