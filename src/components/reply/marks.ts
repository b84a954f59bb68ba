/**
 * The person's highlights. They are put into the parsed Markdown, since text that React has drawn must not be
 * cut by anybody else.
 */

import type { Element, ElementContent, Parents, Root, Text } from 'hast'
import type { Nodes } from 'mdast'
import type { Highlight } from '../../../common/chats/messages.ts'
import { element, hasClass } from './elements.ts'
import { markdown } from './syntax.ts'
import { isTooHard } from './too-hard.ts'

/** The highlights of a message's bookmark. */
export type Highlights = readonly Pick<Highlight, 'text'>[]

/** Each highlight with the block in which its text first occurs; blocks without one are absent. */
export function placeHighlights(
  blocks: readonly string[],
  highlights: readonly string[],
): Map<number, readonly string[]> {
  const texts = new Map<number, string[]>()
  const textsOf = (index: number) => {
    const known = texts.get(index) ?? (isTooHard(blocks[index]) ? [] : textsIn(markdown.parse(blocks[index])))
    texts.set(index, known)
    return known
  }
  const places = new Map<number, readonly string[]>()
  for (const highlight of highlights) {
    if (!highlight) continue
    // Only blocks that hold its longest word are worth parsing.
    const [word = ''] = (highlight.match(/[\p{L}\p{N}]+/gu) ?? []).sort((a, b) => b.length - a.length)
    const place = blocks.findIndex(
      (block, index) => block.includes(word) && takeFrom(textsOf(index), highlight),
    )
    if (place >= 0) places.set(place, [...(places.get(place) ?? []), highlight])
  }
  return places
}

function takeFrom(texts: string[], highlight: string): boolean {
  const index = texts.findIndex((text) => text.includes(highlight))
  if (index < 0) return false
  const at = texts[index].indexOf(highlight)
  texts.splice(index, 1, texts[index].slice(0, at), texts[index].slice(at + highlight.length))
  return true
}

function textsIn(node: Nodes): string[] {
  if ('children' in node) return node.children.flatMap(textsIn)
  return ['text', 'inlineCode', 'code'].includes(node.type) && 'value' in node ? [node.value] : []
}

/** A plugin that marks each of these texts once. */
export const marks = (highlights: readonly string[]) => (tree: Root) => {
  const texts = [...textNodes(tree)]
  for (const highlight of highlights) {
    const index = texts.findIndex(({ node }) => node.value.includes(highlight))
    if (index < 0) continue
    const { node, parent } = texts[index]
    const at = node.value.indexOf(highlight)
    const before: Text = { type: 'text', value: node.value.slice(0, at) }
    const after: Text = { type: 'text', value: node.value.slice(at + highlight.length) }
    const look = { className: ['bookmark-highlight'], title: 'Highlighted' }
    const mark = element('mark', [{ type: 'text', value: highlight }], look)
    parent.children.splice(parent.children.indexOf(node as never), 1, before, mark, after)
    texts.splice(index, 1, { node: before, parent }, { node: after, parent })
  }
}

/** Puts what `draw` makes of a text in its place. In code and in links all stays as it is. */
export function redrawTexts(tree: Root, draw: (text: string) => ElementContent[]): void {
  for (const { node, parent } of [...textNodes(tree, ['code', 'pre', 'a'])])
    parent.children.splice(parent.children.indexOf(node as never), 1, ...(draw(node.value) as never[]))
}

interface Place {
  node: Text
  parent: Parents
}

/** Every text in its order, but for formulas and what `skip` names. */
export function* textNodes(parent: Parents, skip: readonly string[] = []): Generator<Place> {
  for (const node of parent.children) {
    if (node.type === 'text') yield { node, parent }
    const isFormula = hasClass(node as Element, 'math-inline') || hasClass(node as Element, 'math-display')
    if (node.type === 'element' && !isFormula && !skip.includes(node.tagName)) yield* textNodes(node, skip)
  }
}
