/** What an edit says of formulas besides those that it names: a sum may be another one now, and nobody has asked for that. */

const MAX_NAMED = 4

export interface Result {
  /** Such as "E5". */
  cell: string
  was?: string
  /** Nothing where it is unknown. */
  now?: string
}

/**
 * `readers` are the formulas that read a cell which was emptied, worked out as far as they are told, and `open` those that were
 * changed, or depend on a change, and have no result.
 */
export function tellResults({ readers, open }: { readers: Iterable<Result>; open: string[] }): string {
  const read: string[] = []
  for (const { cell, was = '', now } of readers) {
    if (now !== undefined && now !== was) read.push(`${cell} ${was}->${now}`)
    if (read.length > MAX_NAMED) break
  }
  return [
    read.length
      ? `; what was emptied is read by ${named(read)}: see that this is right, or mend it with set_cell`
      : '',
    open.length
      ? `; ${named(open)} cannot be calculated here: the result shows once an Office program has opened the file`
      : '',
  ].join('')
}

const named = (cells: string[]): string =>
  cells.slice(0, MAX_NAMED).join(', ') + (cells.length > MAX_NAMED ? ' and others' : '')
