import type { KeyboardEvent } from 'react'
import { controlsIn } from '../../widgets/tab-stops.ts'
import { isTypingTarget } from '../../widgets/typing.ts'

/** Steps among what a row holds, and among the rows. */
const STEPS: Record<string, [along: number, down: number] | undefined> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
}

/** However many cells a table has, it is one stop for the Tab key. The arrow keys lead about in it. */
export function moveInTable(event: KeyboardEvent<HTMLTableElement>): void {
  const { key, shiftKey, ctrlKey, altKey, metaKey, currentTarget: table } = event
  const place = event.target as HTMLElement
  if (event.defaultPrevented || ctrlKey || altKey || metaKey || isTypingTarget(place)) return
  if (key === 'Tab') {
    // From the first or last control the browser itself finds the way out.
    const controls = controlsIn(table)
    controls.at(shiftKey ? 0 : -1)!.focus({ preventScroll: true })
  }
  const [along, down] = (!shiftKey && STEPS[key]) || [0, 0]
  const onward = table.matches(':dir(rtl)') ? -along : along
  const next = down ? below(place, down) : onward && beside(place, onward)
  if (!next) return
  event.preventDefault()
  next.focus()
}

function beside(place: HTMLElement, step: number): HTMLElement | undefined {
  const controls = controlsIn(place.closest('tr'))
  return controls[controls.indexOf(place) + step]
}

function below(place: HTMLElement, step: number): HTMLElement | undefined {
  const cell = place.closest<HTMLTableCellElement>('td, th')!
  const { rows } = cell.closest('table')!
  const row = rows[cell.closest('tr')!.rowIndex + step]
  return controlsIn(row?.cells[cell.cellIndex] ?? null).at(-1)
}
