import type { CSSProperties } from 'react'
import { ModalDialog } from '../../widgets/ModalDialog.tsx'
import { moveInTable } from './keys.ts'
import { MoreRows } from './MoreRows.tsx'
import type { TableState } from './rows.ts'
import { SortableHeader } from './SortableHeader.tsx'
import { useShownRows } from './shown-rows.ts'
import { TableTools, type TableToolsProps } from './TableTools.tsx'

interface ExpandedTableProps extends TableToolsProps {
  open: boolean
  onClose(): void
  styles: (CSSProperties | undefined)[]
  state: TableState
  onSort(column: number): void
}

/** The table with all the room of the window, to read. */
export function ExpandedTable({ open, onClose, ...table }: ExpandedTableProps) {
  return (
    <ModalDialog open={open} onClose={onClose} title="Table" wide>
      <WideTable {...table} />
    </ModalDialog>
  )
}

function WideTable({ styles, state, onSort, ...tools }: Omit<ExpandedTableProps, 'open' | 'onClose'>) {
  const shown = useShownRows(tools.rows)
  return (
    <div className="reply-expanded-table">
      <TableTools {...tools} />
      <div className="reply-table-scroll" dir="auto">
        <table onKeyDown={moveInTable}>
          <SortableHeader titles={tools.titles} styles={styles} state={state} onSort={onSort} />
          <tbody>
            {shown.rows.map((row) => (
              <tr key={row.id}>
                {tools.titles.map((title, column) => (
                  // biome-ignore lint/suspicious/noArrayIndexKey: a column is its place
                  <td key={column} style={styles[column]} title={title}>
                    {row.texts[column]}
                  </td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      </div>
      <MoreRows {...shown} />
    </div>
  )
}
