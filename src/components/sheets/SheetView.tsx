import { TriangleAlert } from 'lucide-react'
import { useState } from 'react'
import { csvFile } from '../../../common/chats/structured.ts'
import { SHEET_RESULT_CAP, type SheetMeta } from '../../../common/sheets.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { download } from '../widgets/download.ts'
import { SearchBox, Select } from '../widgets/fields.tsx'
import { withCommas } from '../widgets/format.ts'
import { Badge } from '../widgets/marks.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'
import { loadCsv, useRows, type Wanted } from './load.ts'
import { SheetChart } from './SheetChart.tsx'
import { SheetTable } from './SheetTable.tsx'
import { counted } from './words.ts'

const PAGE_SIZE = 50
/** The width from which a reply holds only few rows of a sheet, in columns. */
const WIDE = 500

/** Shows any row of a file; the core filters and sorts them all. `first` are those that are there already. */
export function SheetView({ fileId, first }: { fileId: string; first: SheetMeta }) {
  const [wanted, setWanted] = useState<Wanted>({ filter: '' })
  const [wantedPage, setPage] = useState(0)
  const [isChartShown, setChartShown] = useState(false)

  const loadSize = first.columns.length > WIDE ? PAGE_SIZE : SHEET_RESULT_CAP
  const start = wantedPage * PAGE_SIZE
  const { isLoading, error, ...answer } = useRows(fileId, wanted, Math.floor(start / loadSize), loadSize)
  const sheet = answer.sheet ?? first
  const { filename, columns, totalRows, warnings, profile, chart, sheets = [] } = sheet
  const allRows = profile[0]?.count ?? 0
  const pages = Math.max(1, Math.ceil(totalRows / PAGE_SIZE))
  const page = Math.min(wantedPage, pages - 1)
  const rows = sheet.rows.slice(start % loadSize, (start % loadSize) + PAGE_SIZE)

  function want(change: Partial<Wanted>) {
    setWanted({ ...wanted, ...change })
    setPage(0)
  }

  async function saveCsv() {
    const text = await loadCsv(fileId, wanted)
    download(`${filename.replace(/\.[^.]*$/, '')}-export.csv`, csvFile(text), 'text/csv;charset=utf-8')
  }

  return (
    <section className="card stack sheets-card" aria-label={`Sheet: ${filename}`}>
      <header className="actions gap-1.5 sheets-bar">
        <h3>{filename}</h3>
        <Badge>{counted(allRows, 'row')}</Badge>
        <Badge>{counted(columns.length, 'column')}</Badge>
        <div className="actions">
          {sheets.length > 1 && (
            <Select
              label="Sheet of the workbook"
              value={wanted.sheet ?? sheet.sheet ?? ''}
              options={sheets.map((name) => ({ value: name, label: name }))}
              onChange={(sheet) => want({ sheet, sorting: undefined })}
            />
          )}
          <SearchBox
            label="Filter sheet"
            hint="Filter…"
            text={wanted.filter}
            onChange={(text) => want({ filter: text })}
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
          <ActionButton size="sm" onClick={() => toastFailure(saveCsv())}>
            Download CSV
          </ActionButton>
        </div>
      </header>
      {warnings.length > 0 && (
        <div role="status">
          <ul className="note sheets-warnings" data-tone="warn">
            {warnings.map((warning) => (
              <li key={warning}>
                <TriangleAlert /> {warning}
              </li>
            ))}
          </ul>
        </div>
      )}
      {error && (
        <p className="note" data-tone="bad" role="alert">
          {error}
        </p>
      )}
      {isChartShown && chart && <SheetChart chart={chart} />}
      {isChartShown && !chart && rows.length > 0 && (
        <p className="note">No column after the first holds numbers to draw.</p>
      )}
      {rows.length ? (
        <SheetTable
          isLoading={isLoading}
          sheet={sheet}
          rows={rows}
          sorting={wanted.sorting}
          onSort={(sorting) => setWanted({ ...wanted, sorting })}
        />
      ) : (
        <p className="empty">{allRows ? 'No rows match the filter.' : 'This sheet has no data rows.'}</p>
      )}
      {pages > 1 && (
        <footer className="actions gap-1.5 sheets-bar" data-steps>
          <ActionButton
            size="sm"
            aria-label="Previous page"
            disabled={!page}
            onClick={() => setPage(page - 1)}
          >
            Previous
          </ActionButton>
          <span className="note">
            Page {page + 1} of {pages} · {withCommas(totalRows)} rows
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
