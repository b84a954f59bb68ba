import { loadSheet, type SheetFile } from '../cache.ts'
import { queryTable, type SheetQuery } from '../query.ts'

/** The table stays here: only its facts and one page of the result go to the core. */
export default function answer({ file, query }: { file: SheetFile; query: SheetQuery }) {
  const table = loadSheet(file)
  const { rows, ...facts } = table
  return { table: facts, result: queryTable(table, query) }
}
