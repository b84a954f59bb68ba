import { editKey, NEW_TABLE, type Row, type TableState } from './rows.ts'

export const sortBy = (state: TableState, column: number): TableState => ({
  ...state,
  sortCol: column,
  sortDir: state.sortCol === column && state.sortDir === 'asc' ? 'desc' : 'asc',
})

export function editCell(
  state: TableState,
  { isAdded, index }: Row,
  column: number,
  text: string,
): TableState {
  if (!isAdded) return { ...state, edits: { ...state.edits, [editKey(index, column)]: text } }
  const row = Array.from(
    { length: Math.max(state.addedRows[index].length, column + 1) },
    (_, at) => state.addedRows[index][at] ?? '',
  )
  return { ...state, addedRows: state.addedRows.with(index, row.with(column, text)) }
}

export const addRow = (state: TableState, columns: number): TableState => ({
  ...state,
  addedRows: [...state.addedRows, Array(columns).fill('')],
})

/** A deleted row of the person's own stays among the added ones, so that the others keep their ids. */
export const deleteRow = (state: TableState, { id }: Row): TableState => ({
  ...state,
  deletedRows: [...state.deletedRows, id],
})

export const reset = () => NEW_TABLE
