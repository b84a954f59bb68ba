import { TriangleAlert } from 'lucide-react'
import { useMemo, useState } from 'react'
import { csvCell } from '../../../common/chats/structured.ts'
import { chartOf, compareVals, type SheetMeta, type SheetRow } from '../../../common/sheets.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { download } from '../widgets/download.ts'
import { inputClass } from '../widgets/fields.tsx'
import { withCommas } from '../widgets/format.ts'
import { Badge } from '../widgets/marks.tsx'
import { SheetChart } from './SheetChart.tsx'
import { SheetTable, type Sorting } from './SheetTable.tsx'
import { cellText, counted } from './words.ts'

const PAGE_SIZE = 50

/** Filters, sorts and draws the rows that it is given, and asks for no others. */
export function SheetView({ sheet }: { sheet: SheetMeta }) {
  const { filename, columns, totalRows, warnings } = sheet
  const [filter, setFilter] = useState('')
  const [sorting, setSorting] = useState<Sorting>()
  const [wantedPage, setPage] = useState(0)
  const [isChartShown, setChartShown] = useState(false)

  const sorted = useMemo(() => sortRows(sheet.rows, sorting), [sheet, sorting])
  const rows = useMemo(() => filterRows(sorted, filter), [sorted, filter])
  const pages = Math.max(1, Math.ceil(rows.length / PAGE_SIZE))
  const page = Math.min(wantedPage, pages - 1)
  const chart = isChartShown && (sheet.chart?.points.length ? sheet.chart : chartOf(columns, rows))

  return (
    <section className="card sheets-card" aria-label={`Sheet: ${filename}`}>
      <header className="sheets-bar">
        <h3>{filename}</h3>
        <Badge>{counted(totalRows, 'row')}</Badge>
        <Badge>{counted(columns.length, 'column')}</Badge>
        {sheet.truncated && <Badge tone="warn">Showing first {counted(rows.length, 'row')}</Badge>}
        <div className="actions">
          <input
            className={inputClass}
            type="search"
            aria-label="Filter sheet"
            placeholder="Filter…"
            value={filter}
            onChange={({ target }) => {
              setFilter(target.value)
              setPage(0)
            }}
          />
          <ActionButton
            size="sm"
            variant={isChartShown ? 'soft' : 'default'}
            aria-label="Toggle chart"
            aria-pressed={isChartShown}
            onClick={() => setChartShown(!isChartShown)}
          >
            {isChartShown ? 'Hide chart' : 'Chart'}
          </ActionButton>
          <ActionButton size="sm" onClick={() => exportSheetCsv(sheet, rows)}>
            Download CSV
          </ActionButton>
        </div>
      </header>
      {warnings.length > 0 && (
        <div role="status">
          <ul className="sheets-note sheets-warnings" data-tone="warn">
            {warnings.map((warning) => (
              <li key={warning}>
                <TriangleAlert /> {warning}
              </li>
            ))}
          </ul>
        </div>
      )}
      {chart && <SheetChart chart={chart} />}
      {chart === null && rows.length > 0 && (
        <p className="sheets-note">No column after the first holds numbers to draw.</p>
      )}
      {rows.length ? (
        <SheetTable
          sheet={sheet}
          rows={rows.slice(page * PAGE_SIZE, (page + 1) * PAGE_SIZE)}
          sorting={sorting}
          onSort={setSorting}
        />
      ) : (
        <p className="empty">{totalRows ? 'No rows match the filter.' : 'This sheet has no data rows.'}</p>
      )}
      {pages > 1 && (
        <footer className="sheets-bar">
          <ActionButton
            size="sm"
            aria-label="Previous page"
            disabled={!page}
            onClick={() => setPage(page - 1)}
          >
            Previous
          </ActionButton>
          <span className="sheets-note">
            Page {page + 1} of {pages} · {withCommas(rows.length)} rows
          </span>
          <ActionButton
            size="sm"
            aria-label="Next page"
            disabled={page === pages - 1}
            onClick={() => setPage(page + 1)}
          >
            Next
          </ActionButton>
        </footer>
      )}
    </section>
  )
}

function sortRows(rows: SheetRow[], sorting?: Sorting): SheetRow[] {
  if (!sorting) return rows
  const { column, isDescending } = sorting
  return rows.toSorted((a, b) => (isDescending ? -1 : 1) * compareVals(a[column], b[column]))
}

function filterRows(rows: SheetRow[], filter: string): SheetRow[] {
  const wanted = filter.toLowerCase()
  if (!wanted) return rows
  return rows.filter((row) =>
    Object.values(row).some((cell) => cellText(cell).toLowerCase().includes(wanted)),
  )
}

function exportSheetCsv({ filename, columns }: SheetMeta, rows: SheetRow[]): void {
  const lines = [columns, ...rows.map((row) => columns.map((name) => row[name]))]
  const text = lines.map((cells) => cells.map(csvCell).join(',')).join('\r\n')
  download(`${filename.replace(/\.[^.]*$/, '')}-export.csv`, text, 'text/csv;charset=utf-8')
}
