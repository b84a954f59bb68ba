import { type Cell, cellText, type DocumentIr } from '../../common/documents.ts'

export const sheetLine = (name: string, rows: number, cols: number) => `${name}: ${rows} rows x ${cols} cols`
export const slideLine = (title: string, index: number) => `Slide ${index + 1}: ${title}`
export const sectionLine = (heading?: string) => heading || '(untitled section)'

/** The length of the longest row. */
export const widthOf = (rows: Cell[][]) => Math.max(0, ...rows.map((row) => row.length))

/** What a document holds, in one line. */
export function summarizeIr({ sheets, slides, doc }: DocumentIr): string {
  return [
    ...sheets.map(({ name, rows }) => sheetLine(name, rows.length, widthOf(rows))),
    ...slides.map(({ title }, i) => slideLine(title, i)),
    ...doc.sections.map(({ heading }) => sectionLine(heading)),
  ].join('; ')
}

/** What a model needs to name a spot, without the content. */
export function documentStructure({ kind, title, sheets, slides, doc }: DocumentIr) {
  if (kind === 'xlsx') {
    const outline = sheets.map(({ name, rows }) => ({
      name,
      rows: rows.length,
      cols: widthOf(rows),
      header: rows[0]?.map(cellText) ?? [],
    }))
    return { kind, title, sheets: outline }
  }
  if (kind === 'pptx') {
    const outline = slides.map(({ title, bullets }, i) => ({ n: i + 1, title, bullets: bullets.length }))
    return { kind, title, slides: outline }
  }
  const outline = doc.sections.map(({ heading, paragraphs }) => ({ heading, paragraphs: paragraphs.length }))
  return { kind, title, sections: outline }
}
