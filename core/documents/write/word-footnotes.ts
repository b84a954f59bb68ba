/** The footnotes of a Word document. */
import type { Notes } from '../footnotes.ts'
import { NAMESPACES, officeType, type PackagePart, type Relationship } from './package.ts'
import { NOTE_NAMED, runOf, wordRuns } from './word-runs.ts'

export const NOTE_STYLE = 'FootnoteText'
export const NOTES_OF_WORD: Relationship = ['footnotes', 'footnotes.xml']

const RAISED = '<w:rPr><w:vertAlign w:val="superscript"/></w:rPr>'

const noteXml = (id: number, content: string, type = '') =>
  `<w:footnote${type && ` w:type="${type}"`} w:id="${id}"><w:p>${content}</w:p></w:footnote>`

/** The lines between a text and its notes: Word wants them first. */
const LINES = ['separator', 'continuationSeparator'].map((type, i) =>
  noteXml(i - 1, `<w:r><w:${type}/></w:r>`, type),
)

/** How the notes of a document look: their paragraphs, their numbers there and in the text, and their words. */
export interface NoteLooks {
  paragraph: string
  number: string
  numberInText: string
  runs(text: string): string
}

const OWN_LOOKS: NoteLooks = {
  paragraph: `<w:pPr><w:pStyle w:val="${NOTE_STYLE}"/></w:pPr>`,
  number: RAISED,
  numberInText: RAISED,
  runs: wordRuns,
}

/** The text with a footnote wherever one is named, and these. One without words of its own stays as it was typed. */
export function withNotes(
  text: string,
  notes: Notes,
  { looks = OWN_LOOKS, first = 1 }: { looks?: NoteLooks; first?: number } = {},
): { text: string; written: string[] } {
  const { paragraph, number, numberInText, runs } = looks
  const asTyped = (xml: string) => xml.replace(NOTE_NAMED, (_, name) => runOf(`[^${name}]`))
  const written: string[] = []
  const placed = text.replace(NOTE_NAMED, (mark, name) => {
    const words = notes.get(name)
    if (!words) return asTyped(mark)
    const id = first + written.length
    const content = `${paragraph}<w:r>${number}<w:footnoteRef/></w:r>${runOf(' ')}${asTyped(runs(words))}`
    written.push(noteXml(id, content))
    return `<w:r>${numberInText}<w:footnoteReference w:id="${id}"/></w:r>`
  })
  return { text: placed, written }
}

export const notesPart = (written: string[]): PackagePart & { type: string } => ({
  name: 'word/footnotes.xml',
  type: officeType('wordprocessingml.footnotes'),
  xml: `<w:footnotes xmlns:w="${NAMESPACES.word}">${[...LINES, ...written].join('')}</w:footnotes>`,
})
