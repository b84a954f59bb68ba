/**
 * Markdown counts a list on from its first number. In a document each stays as it was written, so that the fourth clause of a
 * contract is the fourth here, too, when the third one is gone.
 */
import type { Nodes, Root } from 'mdast'
import type {} from 'mdast-util-to-hast' // declares what a node is drawn as
import type { VFile } from 'vfile'

/** A plugin of the Markdown tree. */
export const listNumbers = () => (tree: Root, file: VFile) => keepNumbers(tree, String(file))

function keepNumbers(node: Nodes, source: string): void {
  if (!('children' in node)) return
  let last = Number.NaN
  for (const child of node.children) {
    keepNumbers(child, source)
    if (node.type !== 'list' || !node.ordered) continue
    const number = Number.parseInt(source.slice(child.position!.start.offset), 10)
    // Some models give each item the same.
    const goesOn = Number.isNaN(last) || number === last || number === last + 1
    if (!goesOn) child.data = { hProperties: { value: String(number) } }
    last = number
  }
}
