import remarkGfm from 'remark-gfm'
import type { PluggableList, Processor } from 'unified'
import { formulas } from './formulas.ts'

/**
 * Footnotes would need the whole reply at once, while each block is parsed by itself; their text stays in
 * sight as it stands.
 */
function noFootnotes(this: Processor): void {
  const data = this.data()
  const names = ['gfmFootnoteCall', 'gfmFootnoteDefinition', 'gfmPotentialFootnoteCall']
  data.micromarkExtensions = [...(data.micromarkExtensions ?? []), { disable: { null: names } }]
}

/** What replies are written in: Markdown with GitHub's tables and task lists, and formulas. */
export const syntax: PluggableList = [remarkGfm, noFootnotes, formulas]
