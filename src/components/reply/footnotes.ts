/**
 * Footnotes: "so it is[^1]", and anywhere "[^1]: As Anna says". The parser's own need the whole reply at once, while
 * each block is parsed by itself. So the reply tells its blocks the names of its notes once it has ended.
 */
import type { ElementContent, Root } from 'hast'
import type { Definition, LinkReference, Nodes, Paragraph, Parent } from 'mdast'
import { element } from './elements.ts'
import { redrawTexts } from './marks.ts'

const NOTE = /^ {0,3}\[\^([^\]\s]+)\]:/
const MARK = /\[\^([^\]\s]+)\](:?)/g

/** The names of a reply's footnotes, in the order in which it speaks of them. */
export function footnotesOf(blocks: readonly string[]): string[] {
  const noted = new Set(
    blocks.flatMap((block) => block.split('\n').flatMap((line) => line.match(NOTE)?.[1] ?? [])),
  )
  if (!noted.size) return []
  const named = blocks.flatMap((block) => [...block.matchAll(MARK)].map(([, name]) => name))
  return [...new Set(named)].filter((name) => noted.has(name))
}

/** Whether a block holds the texts of footnotes, which stand below all else. */
export const isFootnote = (block: string): boolean => NOTE.test(block)

/** A note that is nothing but an address reads like the definition of a link, and would not be seen. */
export const notesAsText = () => (tree: Nodes) => {
  if (!('children' in tree)) return
  const { children } = tree as Parent
  children.forEach((child, index) => {
    if (child.type === 'definition' && child.identifier.startsWith('^')) children[index] = noteText(child)
    else if (isNoteLink(child)) children[index] = { type: 'text', value: `[${child.label}]` }
    else notesAsText()(child)
  })
}

const isNoteLink = (node: Nodes): node is LinkReference =>
  node.type === 'linkReference' && node.identifier.startsWith('^')

const noteText = ({ label, url, title }: Definition): Paragraph => ({
  type: 'paragraph',
  children: [
    { type: 'text', value: `[${label}]: ` },
    { type: 'link', url, children: [{ type: 'text', value: url }] },
    ...(title ? [{ type: 'text' as const, value: ` ${title}` }] : []),
  ],
})

/** A plugin that puts small numbers in the place of the marks. */
export const footnoteMarks = (names: readonly string[]) => (tree: Root) =>
  redrawTexts(tree, (text) => draw(text, names))

function draw(value: string, names: readonly string[]): ElementContent[] {
  const pieces: ElementContent[] = []
  let from = 0
  for (const { 0: mark, 1: name, 2: colon, index } of value.matchAll(MARK)) {
    const number = names.indexOf(name) + 1
    if (!number) continue
    // Several notes stand in one paragraph, a line each.
    const isNext = colon && /\n\s*$/.test(value.slice(0, index))
    pieces.push({ type: 'text', value: value.slice(from, index) })
    if (isNext) pieces.push(element('br'))
    pieces.push(element('sup', [{ type: 'text', value: `${number}` }]))
    from = index + mark.length
  }
  return [...pieces, { type: 'text', value: value.slice(from) }]
}
