import { readZip } from '../../core/documents/zip.ts'

const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }
const bare = (xml = '') =>
  xml.replace(/<[^>]+>/g, '').replace(/&(\w+);/g, (all, name: string) => ENTITIES[name] ?? all)

const each = (xml: string, pattern: RegExp, read: (found: string) => string) =>
  (xml.match(pattern) ?? []).map(read)

/** The paragraphs of a Word file with their styles, the cells of a workbook, or the words of slides. */
export function officeLines(file: Buffer): string {
  const parts = readZip(file)
  const text = (name = '') => parts.get(name)?.toString() ?? ''
  const document = text('word/document.xml')
  if (document) return each(document, /<w:p[ >].*?<\/w:p>/gs, paragraph).join('\n')
  const shared = each(text('xl/sharedStrings.xml'), /<si>.*?<\/si>/gs, bare)
  const pages = [...parts.keys()].filter((name) =>
    /(slides\/slide|worksheets\/|tabs\/)[^/]+\.xml$/.test(name),
  )
  return pages
    .sort()
    .flatMap((name) => [
      name.replace(/.*\//, '== '),
      ...each(text(name), /<a:p>.*?<\/a:p>/gs, bare).filter(Boolean),
      ...each(text(name), /<row\b[^>]*?(?:\/>|>.*?<\/row>)/gs, (row) =>
        each(row, /<c\b[^>]*?(?:\/>|>.*?<\/c>)/gs, (one) => cell(one, shared)).join(' | '),
      ),
    ])
    .join('\n')
}

function paragraph(xml: string): string {
  const style = /<w:pStyle w:val="([^"]+)/.exec(xml)?.[1] ?? ''
  const isListed = xml.includes('<w:numId ')
  const words = xml.replace(/<w:br\/>/g, '⏎').replace(/<w:drawing>.*?<\/w:drawing>/gs, '[picture]')
  return `${style}${isListed ? '*' : ''}: ${bare(words)}`
}

function cell(xml: string, shared: string[]): string {
  const formula = /<f\b[^>]*>(.*?)<\/f>/s.exec(xml)?.[1]
  const value = bare(/<(?:v|is)>(.*?)<\/(?:v|is)>/s.exec(xml)?.[1])
  const shown = /^<c\b[^>]*t="s"/.test(xml) ? shared[Number(value)] : value
  return `${formula ? `=${bare(formula)} → ` : ''}${shown}`
}
