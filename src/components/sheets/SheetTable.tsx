import { type ColumnType, isNumberType, type SheetMeta, type SheetRow } from '../../../common/sheets.ts'
import { withCommas } from '../widgets/format.ts'
import { Badge, type BadgeTone } from '../widgets/marks.tsx'
import { ScrollingTable } from './ScrollingTable.tsx'

export interface Sorting {
  column: string
  isDescending: boolean
}

interface SheetTableProps {
  sheet: SheetMeta
  /** One page. */
  rows: SheetRow[]
  sorting?: Sorting
  onSort(sorting: Sorting): void
}

const columnTypeTones: Record<ColumnType, BadgeTone> = {
  integer: 'accent',
  float: 'accent',
  date: 'cyan',
  boolean: 'warn',
  text: 'muted',
}

const ARROWS = { ascending: ' ↑', descending: ' ↓' }

export function SheetTable({ sheet: { filename, profile }, rows, sorting, onSort }: SheetTableProps) {
  const head = profile.map(({ name, type, missing }) => {
    const order = sorting?.column === name ? (sorting.isDescending ? 'descending' : 'ascending') : undefined
    return (
      <th
        key={name}
        scope="col"
        aria-sort={order}
        className={isNumberType(type) ? 'sheets-number' : undefined}
      >
        <button
          type="button"
          aria-label={`Sort by ${name}`}
          title={name}
          onClick={() => onSort({ column: name, isDescending: order === 'ascending' })}
        >
          {name}
          {order && ARROWS[order]}
        </button>{' '}
        <Badge tone={columnTypeTones[type]}>{type}</Badge>{' '}
        {missing > 0 && <small>{withCommas(missing)} missing</small>}
      </th>
    )
  })
  return (
    <ScrollingTable
      label={`Rows of ${filename}`}
      head={head}
      rows={rows.map((row) => profile.map(({ name }) => row[name]))}
      isNumeric={profile.map(({ type }) => isNumberType(type))}
      blank={<small>(empty)</small>}
    />
  )
}
