/** Footnotes, as models write them: "[^1]" in the text, and "[^1]: Smith 2019" on a line of its own. */
import type { DocumentSection } from '../../common/documents.ts'
import { codeIn } from '../../common/markdown.ts'
import { markedPieces } from '../../common/marked-text.ts'
import { blocksOf } from './model.ts'

const TEXT = /^\[\^([\w-]+)\]: +(?=\S)/

/** What the footnotes say, by their names. */
export type Notes = Map<string, string>

/** The names that a text refers to. */
const namesIn = (text: string): string[] =>
  text.split('\n').flatMap((line) => markedPieces(line.replace(TEXT, '')).flatMap(({ note }) => note ?? []))

/** The sections without the texts of their footnotes. One that held nothing else is gone, too. */
export function notesApart(sections: DocumentSection[]): { sections: DocumentSection[]; notes: Notes } {
  const notes: Notes = new Map()
  const blocks = sections.map(({ heading, paragraphs }) => ({ heading, texts: paragraphs.flatMap(blocksOf) }))
  const texts = blocks.flatMap(({ heading, texts }) => [heading, ...texts])
  const named = new Set(texts.flatMap((text) => (text.includes('[^') ? namesIn(text) : [])))
  const left = blocks.flatMap(({ heading, texts }) => {
    const paragraphs = texts.flatMap((text) => withoutNotes(text, named, notes))
    return paragraphs.length || !texts.length ? { heading, paragraphs } : []
  })
  return { sections: left, notes }
}

/** A second text for the same name stays where it is. */
const withoutNotes = (text: string, named: Set<string>, notes: Notes): string[] =>
  text.includes('[^') && codeIn(text) === undefined
    ? takeNotes(text, notes, (name) => named.has(name) && !notes.has(name))
    : [text]

/** What is left of a text whose notes go into `notes`. What goes on below a note's first line belongs to it. */
function takeNotes(text: string, notes: Notes, isTaken: (name: string) => boolean): string[] {
  let note = ''
  const lines = text.split('\n').filter((line) => {
    const [mark, name = ''] = TEXT.exec(line) ?? []
    if (mark) note = isTaken(name) ? name : ''
    if (note) notes.set(note, mark ? line.slice(mark.length) : `${notes.get(note)}\n${line}`)
    return !note
  })
  return lines.length ? [lines.join('\n')] : []
}

/** The text of an edit without its footnotes, which go into `notes`. */
export const textWithoutNotes = (text: string, notes: Notes): string =>
  text.includes('[^')
    ? blocksOf(text)
        .flatMap((block) => takeNotes(block, notes, () => true))
        .join('\n\n')
    : text

/** The marks of footnotes that stand in a document as they were typed, since no text or no place belongs to them. */
export function looseNotes(given: DocumentSection[]): string[] {
  const { sections, notes } = notesApart(given)
  const texts = sections.flatMap(({ heading, paragraphs }) => [heading, ...paragraphs])
  const left = texts.filter((text) => text.includes('[^') && codeIn(text) === undefined)
  const own = left.flatMap((text) => text.match(new RegExp(TEXT, 'gm')) ?? [])
  const names = left.flatMap(namesIn).filter((name) => !notes.has(name))
  return [...new Set([...names.map((name) => `[^${name}]`), ...own.map((mark) => mark.trim())])]
}
