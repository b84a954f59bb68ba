// biome-ignore-all lint/suspicious/noArrayIndexKey: the pieces of a text have no other name
import { createElement, Fragment, type ReactNode } from 'react'
import { codeIn } from '../../../common/markdown.ts'
import { type MarkedPiece, markedPieces } from '../../../common/marked-text.ts'

/** Nothing in it can be clicked by itself. */
const tagsOf = ({ isCode, isItalic, isBold, isStruck, address, script }: MarkedPiece) =>
  [isCode && 'code', isItalic && 'i', isBold && 'b', isStruck && 's', address && 'u', script].flatMap(
    (tag) => tag || [],
  )

/** A text whose `**bold**`, `*italic*` and other marked words look so. */
export function MarkedText({ children }: { children: string }) {
  const code = codeIn(children)
  if (code !== undefined) return <code>{code}</code>
  return markedPieces(children).map((piece, i) => (
    <Fragment key={i}>
      {tagsOf(piece).reduce<ReactNode>((words, tag) => createElement(tag, null, words), piece.text)}
    </Fragment>
  ))
}
