/**
 * Puts an element in the place of each citation marker ("[2]") of the parsed Markdown. Which source it stands
 * for is asked when it is drawn.
 */
import type { Element, ElementContent, Root, Text } from 'hast'
import { parseCitations } from '../../../common/chats/citations.ts'
import { element } from './elements.ts'
import { redrawTexts } from './marks.ts'

/** The word before a marker, which it never leaves at the end of a line. */
const WORD_BEFORE = /^([\s\S]*?)((?<!\S)\S{1,24})?(\s?)$/
const SIGN_AFTER = /^[.,;:!?)\]…»”"']+/

export const citationMarks = () => (tree: Root) => redrawTexts(tree, draw)

function draw(given: string): ElementContent[] {
  const drawn: ElementContent[] = []
  for (const piece of parseCitations(given, [])) {
    const last = drawn.at(-1)
    if (piece.type === 'text') {
      const sign = isHeld(last) ? (piece.text.match(SIGN_AFTER)?.[0] ?? '') : ''
      if (sign) (last as Element).children.push(text(sign))
      if (sign.length < piece.text.length) drawn.push(text(piece.text.slice(sign.length)))
      continue
    }
    if (isHeld(last)) {
      last.children.push(mark(piece.n, piece.raw))
      continue
    }
    // The blank before a marker goes with it: a chip stands right at its word.
    const [, before = '', word = '', blank = ''] =
      (last?.type === 'text' && last.value.match(WORD_BEFORE)) || []
    if (last?.type === 'text') last.value = before
    const cited = [...(word ? [text(word)] : []), mark(piece.n, blank + piece.raw)]
    drawn.push(element('span', cited, { className: ['reply-cited'] }))
  }
  return drawn
}

const isHeld = (node: ElementContent | undefined): node is Element => node?.type === 'element'

const mark = (n: number, raw: string) => element('sup', [text(raw)], { dataSource: n })
const text = (value: string): Text => ({ type: 'text', value })
