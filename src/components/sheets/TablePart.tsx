import { Download } from 'lucide-react'
import { memo, useState } from 'react'
import { isRecord } from '../../../common/records.ts'
import { fileUrl } from '../../api/launch.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { ScrollingText } from '../widgets/ScrollingText.tsx'
import { ScrollingTable } from './ScrollingTable.tsx'
import { cellText, counted } from './words.ts'
import './sheets.css'

interface TablePartProps {
  /** A list of rows, or a record with `rows` or `data` and with `headers` or `columns`. */
  data: unknown
  /** The upload that holds the same rows as CSV. */
  fileId?: string
}

/** An answer may have many such tables. */
const ROWS_AT_FIRST = 50

/** What a step found in a sheet, as a plain table. */
export const TablePart = memo(function TablePart({ data, fileId }: TablePartProps) {
  const [showsAll, setShowsAll] = useState(false)
  const { title, headers, rows } = tableOf(data)
  const { warnings, totalRows } = isRecord(data) ? data : ({} as Record<string, unknown>)
  const shown = showsAll ? rows : rows.slice(0, ROWS_AT_FIRST)
  const columns = Array.from(headers.length ? headers : (rows[0] ?? []), (_, i) => i)
  const isNumeric = columns.map((i) => rows.some((row) => typeof row[i] === 'number'))
  const head = headers.map((name, i) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: two columns may be named alike
    <th key={i} scope="col" title={name} className={isNumeric[i] ? 'sheets-number' : undefined}>
      {name}
    </th>
  ))

  return (
    <div className="card stack sheets-card sheets-plain">
      <header className="actions gap-1.5 sheets-bar">
        {title && <h3>{title}</h3>}
        {typeof totalRows === 'number' && columns.length > 0 && (
          <span className="note">
            {shown.length < totalRows && `${shown.length} of `}
            {counted(totalRows, 'row')}
          </span>
        )}
        <div className="actions">
          {shown.length < rows.length && (
            <ActionButton size="sm" variant="ghost" onClick={() => setShowsAll(true)}>
              Show {rows.length} rows
            </ActionButton>
          )}
          {fileId && (
            <a className="button sm" href={fileUrl(fileId)} download>
              <Download /> Download CSV
            </a>
          )}
        </div>
      </header>
      {columns.length ? (
        <ScrollingTable label={title || 'Table'} head={head} rows={shown} isNumeric={isNumeric} />
      ) : Array.isArray(warnings) && warnings.length ? (
        <p className="note" data-tone="warn">
          {warnings.join(' ')}
        </p>
      ) : (
        <ScrollingText className="raw">{JSON.stringify(data, null, 1)}</ScrollingText>
      )}
    </div>
  )
})

const listOf = (value: unknown): unknown[] | undefined => (Array.isArray(value) ? value : undefined)

function tableOf(data: unknown): { title: string; headers: string[]; rows: unknown[][] } {
  const table = isRecord(data) ? data : { rows: data }
  const rows = listOf(table.rows) ?? listOf(table.data) ?? []
  const names =
    listOf(table.headers) ?? listOf(table.columns) ?? (isRecord(rows[0]) ? Object.keys(rows[0]) : [])
  const headers = names.map(cellText)
  return {
    title: cellText(table.title ?? table.filename),
    headers,
    rows: rows.map((row) => listOf(row) ?? (isRecord(row) ? names.map((name) => row[String(name)]) : [row])),
  }
}
