/** The words of an edit, as a model marked them. */
import { type MarkedPiece, markedPieces } from '../../../common/marked-text.ts'
import { FORMULA } from '../../../common/written/formulas.ts'
import { PLACE } from '../write/word-formula.ts'

/** What a model marked. Ticks may mean themselves here, and the signs of a formula do. */
export function piecesMarked(text: string): MarkedPiece[] {
  const formulas: string[] = []
  const held = text.replaceAll(PLACE, '').replace(new RegExp(FORMULA, 'gu'), (formula) => {
    formulas.push(formula)
    return PLACE
  })
  return markedPieces(held).map((piece) => {
    const typed = asTyped(piece)
    return { ...typed, text: typed.text.replaceAll(PLACE, () => formulas.shift()!) }
  })
}

/** A footnote gets its number from the program that shows it. */
function asTyped(piece: MarkedPiece): MarkedPiece {
  const { text, isCode, note } = piece
  if (note) return { text: `[^${note}]` }
  return isCode ? { ...piece, text: `\`${text}\`` } : piece
}

/** Where nothing can be clicked, the address stands behind what leads there. */
export const asPlain = ({ text, address }: MarkedPiece): string =>
  address && !address.endsWith(text) ? `${text} (${address})` : text

export const withoutMarks = (text: string): string => piecesMarked(text).map(asPlain).join('')
