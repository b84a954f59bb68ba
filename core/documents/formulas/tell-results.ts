/** What an edit says of formulas besides those that it names: a sum may be another one now, and nobody has asked for that. */

const MAX_NAMED = 4

export interface Result {
  /** Such as "E5". */
  cell: string
  was?: string
  /** Nothing where it is unknown. */
  now?: string
}

const named = (cells: string[]): string => {
  const more = cells.length - MAX_NAMED
  return cells.slice(0, MAX_NAMED).join(', ') + (more > 0 ? ` and ${more} more` : '')
}

/** `readers` are the formulas that read a cell which was emptied, and `open` those that were changed, or depend on a change. */
export function tellResults({ readers, open }: { readers: Result[]; open: string[] }): string {
  const others = readers.filter(({ was, now }) => now !== undefined && now !== was)
  const read = others.map(({ cell, was = '', now }) => `${cell} ${was}->${now}`)
  return [
    read.length
      ? `; what was emptied is read by ${named(read)}: see that this is right, or mend it with set_cell`
      : '',
    open.length
      ? `; ${named(open)} cannot be calculated here: the result shows once an Office program has opened the file`
      : '',
  ].join('')
}
