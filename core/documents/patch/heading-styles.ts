/** Which paragraphs of a Word document are headings. */
import { LONGEST_HEADING } from '../edits/headings.ts'
import type { Block } from './word.ts'

const DEFINED = /<w:style\b[^>]*\sw:styleId="([^"]+)".*?<\/w:style>/gs
/** The title has no level. Names are in English in every file, unlike the ids. */
const TITLE = /<w:name w:val="title"/i
/** As Word writes "no heading" into a style that is based on one. */
const NO_LEVEL = '9'

/** The styles of headings in a Word document. Word names them in its own language; their level in the outline tells. */
export function headingStyles(styles: string): Set<string> {
  const known = new Map(Array.from(styles.matchAll(DEFINED), ([xml, id]) => [id, xml]))
  const hasLevel = (id: string, seen: string[] = []): boolean => {
    const xml = known.get(id) ?? ''
    const level = /<w:outlineLvl w:val="(\d)"/.exec(xml)?.[1]
    if (level || TITLE.test(xml)) return level !== NO_LEVEL
    const parent = /<w:basedOn w:val="([^"]+)"/.exec(xml)?.[1]
    return !!parent && !seen.includes(parent) && hasLevel(parent, [...seen, id])
  }
  return new Set([...known.keys()].filter((id) => hasLevel(id)))
}

/** Some files name these styles and have none. */
const HEADING = /<w:pStyle w:val="(?:Heading|Title)|<w:outlineLvl\b/i
const STYLE = /<w:pStyle w:val="([^"]+)"/

export const hasHeadingStyle = ({ xml, headings }: Block): boolean =>
  HEADING.test(xml) || !!headings?.has(STYLE.exec(xml)?.[1] ?? '')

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
