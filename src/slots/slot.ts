/**
 * `src/slots/` holds the empty tables of everything that features add to the screen. Hosts read only these,
 * and so know no feature; `src/registries/` fills them before anything is drawn. Read a table while drawing
 * or acting, never while your file loads.
 */

interface Slot<Entry> extends ReadonlyArray<Entry> {
  /**
   * Lower orders come first; equal ones stand as in registries/all.ts. The window's own entries have round
   * hundreds, so that there is room between them.
   */
  add(order: number, entry: Entry): void
}

/** A table whose entries have an order. */
export function slot<Entry>(): Slot<Entry> {
  const orders: number[] = []
  const entries: Entry[] = []
  return Object.assign(entries, {
    add(order: number, entry: Entry) {
      const index = orders.findLastIndex((other) => other <= order) + 1
      orders.splice(index, 0, order)
      entries.splice(index, 0, entry)
    },
  })
}
