import { firstSheetRows } from '../documents/first-sheet.ts'
import { parseCSV, sniffDelimiter } from './csv.ts'
import { emptyTable, type SheetTable, TableBuilder } from './table.ts'

/** Rows that are kept of a delimited text. */
const SHEET_ROW_CAP = 200_000
const OPEN_QUOTE = 'A quoted field was not closed; the rest of the file was read as one field.'

/** The name chooses the reader. Nothing is calculated: of a formula its stored result is read. */
export function parseSheetBuffer(bytes: Uint8Array, filename: string): SheetTable {
  if (/\.xls[xm]$/i.test(filename)) return parseXLSX(bytes)
  // The decoder takes a byte-order mark off.
  const text = new TextDecoder().decode(bytes)
  const delimiter = /\.tsv$/i.test(filename) ? '\t' : sniffDelimiter(text)
  const table = new TableBuilder(SHEET_ROW_CAP)
  const { unterminatedQuote } = parseCSV(text, delimiter, (fields) => table.add(fields))
  return table.finish(unterminatedQuote ? [OPEN_QUOTE] : [])
}

function parseXLSX(bytes: Uint8Array): SheetTable {
  const { rows, warning } = firstSheetRows(bytes)
  if (warning) return emptyTable([warning])
  const table = new TableBuilder()
  for (const row of rows) table.add(row)
  return table.finish()
}
