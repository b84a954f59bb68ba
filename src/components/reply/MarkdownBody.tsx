import { memo } from 'react'
import Markdown, { type Components, type Options } from 'react-markdown'
import rehypeKatex from 'rehype-katex'
import { ChecklistBlock } from './ChecklistBlock.tsx'
import { caret } from './caret.ts'
import { citationMarks } from './citation-marks.ts'
import { colours } from './colours.ts'
import { FencedBlock } from './FencedBlock.tsx'
import { Link, SourceMark } from './links.tsx'
import { marks } from './marks.ts'
import { NumberedList } from './NumberedList.tsx'
import { Picture } from './Picture.tsx'
import { syntax } from './syntax.ts'
import { EditableTable } from './table/EditableTable.tsx'

const views: Components = {
  a: Link,
  img: ({ src, alt, title }) => <Picture src={src} alt={alt} title={title} />,
  ol: NumberedList,
  pre: FencedBlock,
  sup: SourceMark,
  table: EditableTable,
  ul: ChecklistBlock,
}

type Plugins = NonNullable<Options['rehypePlugins']>

const formulas: Plugins[number] = [rehypeKatex, { strict: false, errorColor: 'currentcolor' }]
const whileOpen: Plugins = [citationMarks, caret, formulas]
const finished: Plugins = [colours, citationMarks, formulas]

export interface MarkdownBodyProps {
  text: string
  /** More of it may come: it is not worth colouring yet. */
  isOpen?: boolean
  /** Texts to be marked in it. */
  highlights?: readonly string[]
}

/** One Markdown text, drawn again only when it changes itself. Raw HTML in it stays text. */
export const MarkdownBody = memo(function MarkdownBody({ text, isOpen, highlights }: MarkdownBodyProps) {
  const plugins = highlights ? [colours, [marks, highlights], citationMarks, formulas] : finished
  return (
    <Markdown
      components={views}
      remarkPlugins={syntax}
      rehypePlugins={isOpen ? whileOpen : (plugins as Plugins)}
    >
      {text}
    </Markdown>
  )
})
