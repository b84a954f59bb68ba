import type { Highlights } from '../reply/marks.ts'

interface Piece {
  text: string
  isMarked?: boolean
}

/** Cuts a text at the highlights. Each marks its first place in every piece that is still plain when its turn comes. */
export function markPieces(text: string, highlights: Highlights): Piece[] {
  return highlights
    .filter((highlight) => highlight.text)
    .reduce<Piece[]>((pieces, highlight) => pieces.flatMap((piece) => cut(piece, highlight.text)), [{ text }])
}

function cut(piece: Piece, found: string): Piece[] {
  const at = piece.isMarked ? -1 : piece.text.indexOf(found)
  if (at < 0) return [piece]
  const pieces = [
    { text: piece.text.slice(0, at) },
    { text: found, isMarked: true },
    { text: piece.text.slice(at + found.length) },
  ]
  return pieces.filter(({ text }) => text)
}
