/** How the columns of a table share the width of a page, as its texts need it. */
import { withoutMarks } from '../../../common/marked-text.ts'
import { sum } from '../../../common/numbers.ts'
import { lettersIn } from './letters.ts'

/** Between the margins of a page, in twentieths of a point. */
const PAGE_WIDTH = 9360
/** An average letter in sizes of the text: with room for the fonts that stand in for ours, or without. */
const LETTERS = [0.7, 0.56]
/** A longer word, such as an address, may be broken. */
const LONGEST_WORD = 24
/** A column of whole sentences wants no more than that. */
const LONGEST_LINE = 60

/** Many columns get smaller letters and less room between them, rather than numbers broken in two. */
export const CELL_LOOKS = [
  { style: 'Cell', points: 11, margin: 108 },
  { style: 'CellSmall', points: 9, margin: 70 },
  { style: 'CellTiny', points: 7, margin: 40 },
]

/** What a column needs, in letters: its longest word, which should stay whole, and its longest line. */
interface Need {
  word: number
  line: number
}

/** `isWhole` says of a column that nothing in it may be broken, as in "1,200 €". */
export function shareWidth(columns: { cells: string[]; isWhole: boolean }[]) {
  const needs = columns.map(needOf)
  const choices = CELL_LOOKS.flatMap((look) =>
    LETTERS.map((letter) => ({
      look,
      least: needs.map(({ word }) => word * look.points * 20 * letter + 2 * look.margin),
    })),
  )
  const { look, least } = choices.find(({ least }) => sum(least) <= PAGE_WIDTH) ?? choices.at(-1)!
  const spare = PAGE_WIDTH - sum(least)
  const wishes = needs.map(({ word, line }) => line - word + 1)
  const widths = least.map((width, i) =>
    spare < 0 ? (width * PAGE_WIDTH) / sum(least) : width + (spare * wishes[i]) / sum(wishes),
  )
  return { look, widths: widths.map(Math.floor) }
}

function needOf({ cells, isWhole }: { cells: string[]; isWhole: boolean }): Need {
  const lines = cells.flatMap((cell) => withoutMarks(cell).split('\n'))
  const line = Math.min(longest(lines), LONGEST_LINE)
  const word = Math.min(longest(lines.flatMap((line) => line.split(/\s+/))), LONGEST_WORD)
  return { line, word: isWhole ? Math.min(line, LONGEST_WORD) : word }
}

const longest = (texts: string[]) => texts.reduce((most, text) => Math.max(most, lettersIn(text)), 1)
