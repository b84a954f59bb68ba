// biome-ignore-all lint/suspicious/noArrayIndexKey: the pieces of a text have no other name

import { codeIn } from '../../../common/markdown.ts'
import { markedPieces } from '../../../common/marked-text.ts'

/** A text whose `**bold**`, `*italic*` and code words look so. */
export function MarkedText({ children }: { children: string }) {
  const code = codeIn(children)
  if (code !== undefined) return <code>{code}</code>
  return markedPieces(children).map(({ text, isBold, isItalic, isCode }, i) => {
    const words = isItalic ? <i key={i}>{text}</i> : isCode ? <code key={i}>{text}</code> : text
    return isBold ? <b key={i}>{words}</b> : words
  })
}
