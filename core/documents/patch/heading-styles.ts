/** Which paragraphs of a Word document are headings, and of which level: 1 for the title, 2 for a chapter, 3 for a part of one. */
import { LONGEST_HEADING } from '../edits/headings.ts'
import { inBold } from './letter-looks.ts'
import type { Block } from './word.ts'

const DEFINED = /<w:style\b[^>]*\sw:styleId="([^"]+)".*?<\/w:style>/gs
/** The title has no level of its own. Names are in English in every file, unlike the ids. */
const TITLE = /<w:name w:val="title"/i
const TITLE_LEVEL = 1
/** As Word writes "no heading" into a style that is based on one. */
const NO_LEVEL = '9'
const OUTLINE = /<w:outlineLvl w:val="(\d)"/

/** By its look alone a heading is one of the lowest. */
const LOWEST = 11

/** The styles of headings in a Word document, with their levels. Word names the styles in its own language. */
export function headingStyles(styles: string): Map<string, number> {
  const known = new Map(Array.from(styles.matchAll(DEFINED), ([xml, id]) => [id, xml]))
  const levelOf = (id: string, seen: string[] = []): number => {
    const xml = known.get(id) ?? ''
    const level = OUTLINE.exec(xml)?.[1]
    if (level) return level === NO_LEVEL ? 0 : TITLE_LEVEL + 1 + Number(level)
    if (TITLE.test(xml)) return TITLE_LEVEL
    const parent = /<w:basedOn w:val="([^"]+)"/.exec(xml)?.[1]
    return parent && !seen.includes(parent) ? levelOf(parent, [...seen, id]) : 0
  }
  return new Map([...known.keys()].map((id) => [id, levelOf(id)]))
}

/** Some files name these styles and have none. */
const HEADING = /<w:pStyle w:val="(?:Heading(\d?)|Title)/i
const STYLE = /<w:pStyle w:val="([^"]+)"/

function styledLevel({ xml, headings }: Block): number {
  const outline = OUTLINE.exec(xml)
  if (outline) return TITLE_LEVEL + 1 + Number(outline[1])
  const named = HEADING.exec(xml)
  return headings?.get(STYLE.exec(xml)?.[1] ?? '') || (named ? TITLE_LEVEL + Number(named[1] ?? 0) : 0)
}

export const hasHeadingStyle = (block: Block): boolean => styledLevel(block) > 0

export const headingLevel = (block: Block): number => styledLevel(block) || (isHeading(block) ? LOWEST : 0)

/** Its letter shows how a text looks where none stands yet. */
export const PLAIN: Block = { xml: '<w:p><w:r><w:t>a</w:t></w:r></w:p>', texts: [''] }

/** The first heading of its level: in the style that the document has for it, else in bold letters like those of the text. */
export function newHeading(level: number, blocks: Block[]): Block {
  const { xml, headings } = blocks.find((block) => block.texts.length === 1 && !isHeading(block)) ?? PLAIN
  const [style] = [...(headings ?? [])].filter(([, own]) => own >= level).sort(([, a], [, b]) => a - b)
  const bold = inBold(xml.replace(/<w:r(?: [^>]*)?>(?!<w:rPr)/g, '$&<w:rPr></w:rPr>'))
    .replace(/<w:p(?: [^>]*)?>(?!<w:pPr)/, '$&<w:pPr></w:pPr>')
    .replace('</w:pPr>', '<w:outlineLvl w:val="0"/></w:pPr>')
  const styled = `<w:p><w:pPr><w:pStyle w:val="${style?.[0]}"/></w:pPr></w:p>`
  return { xml: style ? styled : bold, texts: [''], headings }
}

/** By its style or by its look. */
export function isHeading(block: Block): boolean {
  if (hasHeadingStyle(block)) return true
  const {
    xml,
    texts: [text = ''],
  } = block
  const runs = xml.match(/<w:r[ >].*?<\/w:r>/gs)?.filter((run) => run.includes('<w:t')) ?? []
  return (
    text.length < LONGEST_HEADING &&
    runs.length > 0 &&
    runs.every((run) => /<w:b(?:\/| w:val="(?:1|true)")/.test(run))
  )
}
