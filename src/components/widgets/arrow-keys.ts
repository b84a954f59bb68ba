import type { KeyboardEvent } from 'react'

const STEPS: Record<string, number | undefined> = { ArrowDown: 1, ArrowUp: -1 }
/** A menu that opens from a row is a list of its own. */
const ROWS = '.row:not(:disabled)'
const OTHERS = '.popover .row'

/** Handles keys in what holds `row` buttons below each other: the arrow keys lead from one to the next, and round. */
export function moveAmongRows(event: KeyboardEvent<HTMLElement>): void {
  const step = STEPS[event.key]
  if (!step || event.defaultPrevented) return
  const list = event.currentTarget
  const rows = [...list.querySelectorAll<HTMLElement>(ROWS)].filter(
    (row) => list.matches('.popover') || !row.matches(OTHERS),
  )
  const at = rows.indexOf(event.target as HTMLElement)
  // A menu that has just opened has the focus itself.
  if (at < 0 && event.target !== list) return
  const next = rows.at(at < 0 ? Math.min(step, 0) : (at + step) % rows.length)
  if (!next) return
  event.preventDefault()
  next.focus()
}
