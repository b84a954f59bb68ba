/** New footnotes in a Word document that somebody else made. They look like those that it has. */

import type { Op } from '../edits/operations.ts'
import { type Notes, textWithoutNotes } from '../footnotes.ts'
import { refuse } from '../model.ts'
import { XML_HEAD } from '../write/package.ts'
import { type NoteLooks, notesPart, withNotes } from '../write/word-footnotes.ts'
import { NOTE_NAMED } from '../write/word-runs.ts'
import type { OfficePackage } from './package.ts'
import { markedRuns } from './paragraph.ts'

/** Makes an edit without the texts of its footnotes, which wait in `notes` until all edits are made. */
export function withoutFootnotes<Change>(op: Op, notes: Notes, edit: (op: Op) => Change): Change | string {
  const field = 'text' in op ? 'text' : 'value'
  const given = op[field]
  if (typeof given !== 'string') return edit(op)
  const text = textWithoutNotes(given, notes)
  return text || text === given ? edit({ ...op, [field]: text }) : 'footnote written'
}

const SMALL = '<w:rPr><w:sz w:val="18"/><w:szCs w:val="18"/></w:rPr>'
const RAISED = '<w:rPr><w:vertAlign w:val="superscript"/></w:rPr>'
const NOTE = /<w:footnote [^>]*>(?:(?!<\/w:footnote>).)*<w:footnoteRef\/>.*?<\/w:footnote>/s
const SETTINGS = '<w:rPr>(?:(?!<\\/w:rPr>).)*<\\/w:rPr>'

function looksOf(text: string, notes: string): NoteLooks {
  const [note = ''] = NOTE.exec(notes) ?? []
  const lookOf = (element: string, xml: string) =>
    new RegExp(`${SETTINGS}(?=<w:${element}\\b)`, 's').exec(xml)?.[0] ?? RAISED
  const letters = new RegExp(`${SETTINGS}(?=<w:t\\b)`, 's').exec(note)?.[0] ?? (note ? '' : SMALL)
  return {
    paragraph: /<w:pPr>.*?<\/w:pPr>/s.exec(note)?.[0] ?? '',
    number: lookOf('footnoteRef', note),
    numberInText: lookOf('footnoteReference', text),
    runs: (words) => markedRuns('', 'w:', words, letters),
  }
}

/** Puts them in once the text of the part `main` is saved. In margins and other notes there are none. */
export function putFootnotes(file: OfficePackage, main: string, notes: Notes): void {
  for (const part of ['header', 'footer', 'footnotes', 'endnotes'].flatMap((type) =>
    file.targets(main, type),
  )) {
    const { text } = withNotes(file.xml(part), new Map())
    if (text !== file.xml(part)) file.put(part, text)
  }
  const xml = file.xml(main)
  const named = new Set(Array.from(xml.matchAll(NOTE_NAMED), ([, name]) => name))
  const lost = [...notes.keys()].find((name) => !named.has(name))
  if (lost)
    refuse(`the text names no footnote [^${lost}]: write that mark behind the words to which it belongs.`)
  if (!named.size) return
  const [part] = file.targets(main, 'footnotes')
  const there = part ? file.xml(part) : ''
  const ids = Array.from(there.matchAll(/<w:footnote [^>]*w:id="(\d+)"/g), ([, id]) => Number(id))
  const first = Math.max(0, ...ids) + 1
  const { text, written } = withNotes(xml, notes, { looks: looksOf(xml, there), first })
  if (!part || !written.length) {
    file.put(main, text)
    if (written.length) addPart(file, main, written)
    return
  }
  const ordered = inOrder(text, there.replace(/(?=<\/w:footnotes>\s*$)/, written.join('')))
  file.put(main, ordered.text)
  file.put(part, ordered.notes)
}

function addPart(file: OfficePackage, main: string, written: string[]): void {
  const { name, type, xml } = notesPart(written)
  file.put(name, XML_HEAD + xml)
  file.addType(name, type)
  file.refer(main, 'footnotes', name)
}

const REFERENCE = /(<w:footnoteReference [^>]*w:id=")(\d+)/g
const LINE = /<w:footnote (?=[^>]*w:type=)[^>]*w:id="(\d+)"/g
const ANY_NOTE = /(<w:footnote (?![^>]*w:type=)[^>]*w:id=")(\d+)(.*?<\/w:footnote>)/gs

/** Text and notes with ids in the order of the text, as Word gives them: some programs go by the order alone. */
function inOrder(text: string, notes: string): { text: string; notes: string } {
  const all = [...notes.matchAll(ANY_NOTE)]
  // The lines above the notes are some of them.
  const lines = Array.from(notes.matchAll(LINE), ([, id]) => Number(id))
  const before = Math.max(0, ...lines)
  const ids = new Map<string, number>()
  for (const [, , id] of [...text.matchAll(REFERENCE), ...all])
    if (!ids.has(id)) ids.set(id, before + ids.size + 1)
  const sorted = all
    .map(([, start, id, end]) => ({ id: ids.get(id)!, start, end }))
    .sort((a, b) => a.id - b.id)
    .map(({ start, id, end }) => start + id + end)
  return {
    text: text.replace(REFERENCE, (_, start, id) => start + ids.get(id)),
    notes: notes.replace(ANY_NOTE, () => sorted.shift()!),
  }
}
