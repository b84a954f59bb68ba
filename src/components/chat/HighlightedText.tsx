import type { Highlights } from '../reply/marks.ts'
import { markPieces } from './mark-pieces.ts'

/** A plain text with the person's highlights, of which no two are the same. */
export function HighlightedText({ text, highlights }: { text: string; highlights?: Highlights }) {
  if (!highlights?.length) return text
  return markPieces(text, highlights).map((piece) =>
    piece.isMarked ? (
      <mark key={piece.text} className="bookmark-highlight" title="Highlighted">
        {piece.text}
      </mark>
    ) : (
      piece.text
    ),
  )
}
