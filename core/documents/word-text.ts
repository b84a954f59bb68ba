import { drawingLines } from './drawings.ts'
import { listNumbers } from './list-numbers.ts'
import { paragraphTexts, wordMainPart } from './paragraphs.ts'
import { type Attributes, attributeOf } from './xml.ts'
import type { Parts } from './zip.ts'

/** What stands beside the text of a Word document, in the order in which it follows it here. */
const NOTES = ['footnote', 'endnote', 'comment']
const MARGINS = [
  ['Header', /^word\/header\d*\.xml$/],
  ['Footer', /^word\/footer\d*\.xml$/],
] as const

/** All that a reader sees of a Word document, line by line: its text, then charts, notes, comments and page margins. */
export function wordLines(parts: Parts): string[] {
  /** Files number their notes as they like; readers see 1, 2, 3. */
  const marks = new Map<string, string>()
  const numberOf = paragraphNumbers(parts)
  const markOf = (element: string, attributes: Attributes) => {
    const listed = numberOf(element, attributes)
    if (listed) return `[no. ${listed}] `
    const kind = NOTES.find((kind) => element === `${kind}Reference`)
    if (!kind) return
    const number = [...marks.keys()].filter((key) => key.startsWith(kind)).length + 1
    const mark = `[${kind} ${number}]`
    marks.set(`${kind} ${attributeOf(attributes, 'id')}`, mark)
    return mark
  }
  const main = wordMainPart(parts)
  const body = paragraphTexts(parts.get(main), { inRows: true, markOf })
  return [
    ...body,
    ...drawingLines(parts, main),
    ...NOTES.flatMap((kind) => notesOf(parts, kind, marks)),
    ...marginsOf(parts),
  ]
}

/** Gives a paragraph's number where its text begins. */
export function paragraphNumbers(parts: Parts): (element: string, attributes: Attributes) => string {
  const numberOf = listNumbers(parts)
  let place: Parameters<typeof numberOf>[0] | undefined
  let isOld = false
  const count = () => {
    const number = place ? numberOf(place) : ''
    place = undefined
    return number
  }
  return (element, attributes) => {
    if (element === 't') return count()
    if (element === 'p') {
      // A paragraph without a text counts too.
      count()
      place = {}
      isOld = false
    }
    // What follows this element was so before a change.
    if (element === 'pPrChange') isOld = true
    if (!place || isOld) return ''
    if (element === 'pStyle') place.style = attributeOf(attributes, 'val')
    if (element === 'numId') place.list = attributeOf(attributes, 'val')
    if (element === 'ilvl') place.level = Number(attributeOf(attributes, 'val'))
    return ''
  }
}

function notesOf(parts: Parts, kind: string, marks: Map<string, string>): string[] {
  let mark = ''
  const lines = paragraphTexts(parts.get(`word/${kind}s.xml`), {
    inRows: true,
    markOf: (element, attributes) => {
      if (element === kind) {
        const author = attributeOf(attributes, 'author')
        mark = `${marks.get(`${kind} ${attributeOf(attributes, 'id')}`) ?? `[${kind}]`} ${author ? `${author}: ` : ''}`
      }
      // The mark belongs to the first paragraph of its note.
      if (element !== 'p' || !mark) return
      const first = mark
      mark = ''
      return first
    },
  })
  // The lines between text and notes are stored as notes too.
  return lines.filter((line) => !/^\[\w+( \d+)?\]$/.test(line))
}

function marginsOf(parts: Parts): string[] {
  const lines = MARGINS.flatMap(([name, part]) =>
    [...parts.keys()]
      .filter((key) => part.test(key))
      .flatMap((key) => paragraphTexts(parts.get(key), { inRows: true }))
      .map((line) => `${name}: ${line}`),
  )
  return [...new Set(lines)]
}
