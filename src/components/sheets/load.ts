import { SHEET_RESULT_CAP, type SheetMeta } from '../../../common/sheets.ts'
import { api } from '../../api/client.ts'

/** What the view filters and sorts by itself, at most. */
const MAX_ROWS = 5000

/** The first time, the core parses the whole file. */
export const loadSheet = (fileId: string, signal: AbortSignal, query = '') =>
  api<SheetMeta>(`/api/files/${fileId}/sheet${query}`, { signal })

/** Page by page. `truncated` then says whether rows are still missing. */
export async function loadRows(fileId: string, signal: AbortSignal): Promise<SheetMeta> {
  const page = (number: number) => loadSheet(fileId, signal, `?page=${number}&pageSize=${SHEET_RESULT_CAP}`)
  const sheet = await page(1)
  const wanted = Math.min(sheet.totalRows, MAX_ROWS)
  // The pages of a very wide sheet are not full, and the next one would leave a gap.
  for (let full = 1; sheet.rows.length === full * SHEET_RESULT_CAP && sheet.rows.length < wanted; full++) {
    const { rows, truncated } = await page(full + 1)
    sheet.rows.push(...rows)
    sheet.truncated = truncated
  }
  return sheet
}
