import { errorText } from '../../../common/errors.ts'
import type { SheetMeta } from '../../../common/sheets.ts'
import { api } from '../../api/client.ts'
import { useAnswer } from '../widgets/answers.ts'

export interface Sorting {
  column: string
  isDescending: boolean
}

/** Which rows of a file are looked at. */
export interface Wanted {
  /** The name of the sheet, in a workbook. */
  sheet?: string
  filter: string
  sorting?: Sorting
}

function queryOf({ sheet, filter, sorting }: Wanted, page: Record<string, string> = {}): string {
  const query = new URLSearchParams({
    ...(sheet && { sheet }),
    ...(filter && { q: filter }),
    ...(sorting && { sort: sorting.column, dir: sorting.isDescending ? 'desc' : 'asc' }),
    ...page,
  })
  return `?${query}`
}

const request = (address: string, signal?: AbortSignal) => api(`/api/files/${address}`, { signal })

/** The sheet's first rows and how many there are. The first time, the core parses the whole file. */
export const loadSheet = (fileId: string, signal: AbortSignal): Promise<SheetMeta> =>
  request(`${fileId}/sheet`, signal)

/** All wanted rows as the text of a CSV file. */
export const loadCsv = (fileId: string, wanted: Wanted): Promise<string> =>
  request(`${fileId}/sheet/csv${queryOf(wanted)}`)

interface Rows {
  sheet?: SheetMeta
  error?: string
  /** The rows from before stay until the new ones are there. */
  isLoading: boolean
}

/** As many rows as one reply holds; `part` counts from 0. */
export function useRows(fileId: string, wanted: Wanted, part: number, size: number): Rows {
  const page = { page: String(part + 1), pageSize: String(size) }
  const address = `${fileId}/sheet${queryOf(wanted, page)}`
  const answer = useAnswer(address, (of, signal) =>
    request(of, signal).then(
      (sheet: SheetMeta) => ({ of, sheet, error: undefined }),
      (error) => ({ of, sheet: undefined, error: errorText(error) }),
    ),
  )
  return { ...answer, isLoading: answer?.of !== address }
}
