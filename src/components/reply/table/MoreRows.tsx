import { ActionButton } from '../../widgets/buttons.tsx'
import type { ShownRows } from './shown-rows.ts'

export function MoreRows({ rows, total, showAll }: ShownRows) {
  if (rows.length >= total) return null
  return (
    <div className="reply-block-bar">
      <ActionButton size="sm" onClick={showAll}>
        Show all {total} rows
      </ActionButton>
      Showing {rows.length} of {total}
    </div>
  )
}
