import { memo } from 'react'
import Markdown, { type Components, type Options } from 'react-markdown'
import type { PluggableList } from 'unified'
import { ChecklistBlock } from './ChecklistBlock.tsx'
import { caret } from './caret.ts'
import { citationMarks } from './citation-marks.ts'
import { COLOURS, FORMULAS, useExtra } from './extras.ts'
import { FencedBlock } from './FencedBlock.tsx'
import { footnoteMarks, notesAsText } from './footnotes.ts'
import { Link, SourceMark } from './links.tsx'
import { marks } from './marks.ts'
import { NumberedList } from './NumberedList.tsx'
import { Picture } from './Picture.tsx'
import { plainTags } from './plain-tags.ts'
import { syntax } from './syntax.ts'
import { EditableTable } from './table/EditableTable.tsx'
import { longCells } from './table/long-cells.ts'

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

export interface MarkdownBodyProps {
  text: string
  /** More of the text may come: it is not worth colouring yet. */
  isOpen?: boolean
  /** Texts to be marked in the text. */
  highlights?: readonly string[]
  /** The names of the reply's footnotes. */
  footnotes?: readonly string[]
  /** What draws some elements in place of the usual. */
  ownViews?: Components
  /** What else happens to the text once it is parsed. */
  ownSyntax?: PluggableList
}

/** One Markdown text, drawn again only when it changes itself. Raw HTML in it stays text. */
export const MarkdownBody = memo(function MarkdownBody(props: MarkdownBodyProps) {
  const { text, isOpen, highlights, footnotes, ownViews, ownSyntax = [] } = props
  const formulas = useExtra(FORMULAS, text)
  const colours = useExtra(COLOURS, text)
  const marked: Plugins = highlights ? [[marks, highlights]] : []
  const noted: Plugins = footnotes?.length ? [[footnoteMarks, footnotes]] : []
  const plugins = isOpen
    ? [plainTags, longCells, citationMarks, caret]
    : [plainTags, longCells, ...colours, ...noted, ...marked, citationMarks]
  return (
    <Markdown
      components={{ ...views, ...ownViews }}
      remarkPlugins={noted.length ? [...syntax, notesAsText] : [...syntax, ...ownSyntax]}
      rehypePlugins={[...plugins, ...formulas]}
    >
      {text}
    </Markdown>
  )
})
