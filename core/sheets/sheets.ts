/** Exact answers about a CSV, TSV or Excel file. The reader parses it and holds its rows. */
import { basename } from 'node:path'
import { notFound } from '../../common/errors.ts'
import { Turns } from '../../common/limits.ts'
import type { SheetMeta } from '../../common/sheets.ts'
import type { Store } from '../store/store.ts'
import { readInWorker } from '../system/reader.ts'
import { canUseFile, fileOnDisk, sheetCachePath } from '../uploads/uploads.ts'
import type { SheetFile } from './cache.ts'
import type { SheetCsv, SheetQuery, SheetQueryResult } from './query.ts'
import { SHEET_QUERY } from './reader-tasks.ts'

export interface SheetAnswer {
  sheet: SheetMeta
  result: SheetQueryResult & { csv?: SheetCsv }
  /** The file has more rows than were read. */
  isCut: boolean
  /** What belongs to every number from the file. */
  caveats: string[]
}

const READING_MS = 120_000

/** By file: those who ask at once wait for the first one's parse, and then find its cache. */
const turns = new Turns()

interface Asking {
  owner?: string | null
  signal?: AbortSignal
  asCsv?: boolean
}

/** Asks an upload. */
export async function querySheet(
  store: Store,
  fileId: string,
  query: SheetQuery,
  { owner, ...asking }: Asking = {},
): Promise<SheetAnswer> {
  return ask(fileId, sheetFile(store, fileId, owner), query, asking)
}

/** Asks a file of this PC, of which nothing is kept. */
export const querySheetAt = (path: string, query: SheetQuery, asking: Asking = {}): Promise<SheetAnswer> =>
  ask(path, { filename: basename(path), source: path }, query, asking)

async function ask(
  fileId: string,
  file: SheetFile,
  query: SheetQuery,
  { signal, asCsv }: Asking,
): Promise<SheetAnswer> {
  const { table, result } = await turns.run(fileId, () =>
    readInWorker(SHEET_QUERY, { file, query, asCsv }, { signal, timeoutMs: READING_MS }),
  )
  const sheet = {
    fileId,
    filename: file.filename,
    columns: result.columns,
    types: Object.fromEntries(table.columns.map(({ name, type }) => [name, type])),
    missing: Object.fromEntries(table.columns.map(({ name, missing }) => [name, missing])),
    rows: result.rows,
    totalRows: result.totalRows,
    warnings: table.warnings,
    truncated: table.truncated || result.truncated,
    chart: result.chart,
    outliers: result.outliers,
    profile: table.columns,
    sheet: table.sheet,
    sheets: table.sheets,
  }
  return { sheet, result, isCut: table.truncated, caveats: table.caveats }
}

function sheetFile(store: Store, fileId: string, owner?: string | null): SheetFile {
  const held = store.getPrivateFile(fileId)
  const upload = held ?? fileOnDisk(store, fileId)
  if (!upload || !canUseFile(upload.meta, owner)) throw notFound()
  const filename = upload.meta.name
  if (held) return { filename, source: held.buffer }
  return { filename, source: store.filePath(fileId), cachePath: sheetCachePath(store, fileId) }
}
