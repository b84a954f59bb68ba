import { markdown } from '../syntax.ts'
import { hasHugeTable, isTooHard, mayBeTooHard } from '../too-hard.ts'

const BATCH_ROWS = 10
/** The titles, and the line under them. */
const HEAD_LINES = 2

/**
 * Cuts a block that is one long table into short ones with the same head. Any other gives nothing: a row that
 * does not begin with a bar may as well be the beginning of a list or of code.
 */
export function tableBatches(block: string): string[] | undefined {
  if (!block.startsWith('|')) return
  const lines = block.trimEnd().split('\n')
  const isLong = lines.length > HEAD_LINES + BATCH_ROWS
  if (!isLong || !lines.every((line) => line.startsWith('|')) || hasHugeTable(lines)) return
  const head = lines.slice(0, HEAD_LINES).join('\n')
  if (mayBeTooHard(head) || markdown.parse(head).children[0]?.type !== 'table') return
  const batches: string[] = []
  for (let at = HEAD_LINES; at < lines.length; at += BATCH_ROWS)
    batches.push([head, ...lines.slice(at, at + BATCH_ROWS)].join('\n'))
  return batches.some(isTooHard) ? undefined : batches
}
