const COLUMNS = [58, 62]

/** One line of the table: what was measured, how it came out, and how it should. */
export function print(...cells: [what: string, value: string, wanted: string]): void {
  console.log(cells.map((cell, index) => cell.padEnd(COLUMNS[index] ?? 0)).join(''))
}
