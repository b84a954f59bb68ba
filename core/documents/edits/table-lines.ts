/** Tables in the studio's own Word documents: lines with bars, in one paragraph or in a paragraph each. */

import { isTableRow, tableCells } from '../../../common/markdown.ts'
import { asText } from '../../../common/text.ts'
import { hasTotalWord } from '../../../common/written/totals.ts'
import { refuse } from '../model.ts'
import { isTableRule } from '../write/word-table.ts'
import type { Op } from './operations.ts'
import { patternOf } from './paragraph-edits.ts'

/** The text as a row, where it is one: models also part the cells with tabs. */
export function asTableRow(text: string): string | undefined {
  if (isTableRow(text)) return text
  return text.includes('\t') ? `| ${text.split('\t').join(' | ')} |` : undefined
}

export const hasTable = (paragraph: string): boolean => paragraph.split('\n').some(isTableRule)

/**
 * The lines of a paragraph with another row in its table, at `at`; nothing where the place that an edit names is in none.
 * Without a place, it goes behind the last entry.
 */
export function withTableRow(paragraph: string, { after, before }: Op, text: string) {
  const row = asTableRow(text)
  const wish = asText(after || before).trim()
  const lines = paragraph.split('\n')
  if (!row || !hasTable(paragraph)) return
  if (!wish) {
    const isEntry = (line: string) => isTableRow(line) && !hasTotalWord(tableCells(line).find(Boolean) ?? '')
    const at = lines.findLastIndex(isEntry) + 1
    return { lines: lines.toSpliced(at, 0, row), at }
  }
  const pattern = patternOf(wish, 'i')
  const rows = [...lines.keys()].filter((i) => isTableRow(lines[i]) && pattern.test(lines[i]))
  const named = rows.filter((i) =>
    tableCells(lines[i]).some((cell) => cell.toLowerCase() === wish.toLowerCase()),
  )
  const [found, another] = named.length ? named : rows
  if (found === undefined) return
  if (another) refuse(`"${wish}" stands in several rows of a table. Give more of the words of one.`)
  const at = after ? belowHeader(lines, found + 1) : found
  return { lines: lines.toSpliced(at, 0, row), at }
}

/** The line below the names of the columns belongs to them. */
export const belowHeader = (lines: string[], at: number): number => (isTableRule(lines[at]) ? at + 1 : at)
