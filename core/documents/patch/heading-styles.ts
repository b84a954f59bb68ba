const STYLE = /<w:style\b[^>]*\sw:styleId="([^"]+)".*?<\/w:style>/gs
/** The title has no level. Names are in English in every file, unlike the ids. */
const TITLE = /<w:name w:val="title"/i
/** As Word writes "no heading" into a style that is based on one. */
const NO_LEVEL = '9'

/** The styles of headings in a Word document. Word names them in its own language; their level in the outline tells. */
export function headingStyles(styles: string): Set<string> {
  const known = new Map(Array.from(styles.matchAll(STYLE), ([xml, id]) => [id, xml]))
  const isHeading = (id: string, seen: string[] = []): boolean => {
    const xml = known.get(id) ?? ''
    const level = /<w:outlineLvl w:val="(\d)"/.exec(xml)?.[1]
    if (level || TITLE.test(xml)) return level !== NO_LEVEL
    const parent = /<w:basedOn w:val="([^"]+)"/.exec(xml)?.[1]
    return !!parent && !seen.includes(parent) && isHeading(parent, [...seen, id])
  }
  return new Set([...known.keys()].filter((id) => isHeading(id)))
}
