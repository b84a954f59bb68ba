/*
 * Feeds long, repetitive texts to functions that search text and checks that the work for each
 * stays under a limit. Every row gives a short piece and a reader; the piece is repeated, read
 * once and the result thrown away, as time is all that counts here.
 */
import { expect, test } from 'vitest'
import { markedPieces } from '../../common/marked-text.ts'
import { stemOf } from '../../common/stems.ts'
import { FORMULA } from '../../common/written/formulas.ts'
import { pricingToCsv } from '../../core/bids/pricing.ts'
import { withFiles } from '../../core/context/checkpoint-summary.ts'
import { soundFormula } from '../../core/documents/formulas/formula-grammar.ts'
import { readable } from '../../core/studies/quotes.ts'
import { worked } from '../work.ts'

const LENGTH = 200_000
/** Each takes some milliseconds. A search that begins anew at every letter takes ten seconds and more. */
const MOST = 3000

/**
 * With an empty summary, the text is all that the function has to search.
 */
const noSummary = {
  ...{ goal: '', decisions: [], files: [], toolFindings: [] },
  ...{ openTasks: [], preferences: [], mustPreserve: [] },
}

test.each<[what: string, piece: string, read: (text: string) => unknown]>([
  ['bold words that never end', '**a ', markedPieces],
  ['italic words that never end', '*a ', markedPieces],
  ['a column of figures', '123 ', (text) => pricingToCsv(text, 'EUR')],
  ['a cry', 'e', stemOf],
  ["a page's brackets", '\\[', readable],
  ['dashes on one line', '- ', (text) => withFiles(noSummary, text)],
  ['escaped signs of money', '\\$', (text) => text.match(new RegExp(FORMULA, 'gu'))],
  ['a text that begins like a formula', 'a', (text) => soundFormula(`=${text}`)],
])('%s hold nothing up', (_, piece, read) => {
  // A count that is not whole is rounded down: three characters give 66,666 repeats and 199,998
  // characters.
  const text = piece.repeat(LENGTH / piece.length)
  const start = worked()
  read(text)
  expect(worked() - start).toBeLessThan(MOST)
})
