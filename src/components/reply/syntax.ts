import remarkGfm from 'remark-gfm'
import remarkParse from 'remark-parse'
import { type PluggableList, type Processor, unified } from 'unified'
import { formulas } from './formulas.ts'
import { lineEnds } from './line-ends.ts'

function disable(processor: Processor, constructs: string[]): void {
  const data = processor.data()
  data.micromarkExtensions = [...(data.micromarkExtensions ?? []), { disable: { null: constructs } }]
}

/** The parser's own footnotes need the whole reply at once, and each block is parsed by itself: see `footnotes.ts`. */
function noFootnotes(this: Processor): void {
  disable(this, ['gfmFootnoteCall', 'gfmFootnoteDefinition', 'gfmPotentialFootnoteCall'])
}

/** Marks of lists and quotes in a row, each within the one before it. */
const NESTED = /^(?:[ \t]*(?:>|(?:[-+*]|\d{1,9}[.)])(?=[ \t]))){100}/gm

/** The text stays as long as it was: blocks are cut by their places in it. */
const endNesting = (marks: string) => `${marks.slice(0, -1)}·`

/** A model that repeats itself writes thousands of levels into one line, and parsing them takes minutes. */
function fewLevels(this: Processor): void {
  const { parser } = this
  this.parser = (text, file) => parser!(text.replace(NESTED, endNesting), file)
}

/** What replies are written in: Markdown with GitHub's tables and task lists, and formulas. */
export const syntax: PluggableList = [
  [remarkGfm, { singleTilde: false }],
  noFootnotes,
  formulas,
  fewLevels,
  lineEnds,
]

/** Parses for who asks what a text is made of, without drawing it. */
export const markdown = unified().use(remarkParse).use(syntax).freeze()

function noMarks(this: Processor): void {
  disable(this, ['attention', 'labelStartImage', 'labelStartLink', 'labelEnd'])
}

/** Finds only the blocks, and is quick on any text. To it, a table is a paragraph. */
export const outline = unified().use(remarkParse).use([noMarks, formulas, fewLevels]).freeze()
