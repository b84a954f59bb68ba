import { StatusError } from '../../common/errors.ts'
import { readXml } from './xml.ts'
import type { Parts } from './zip.ts'

/** Text that a file holds twice or that nobody sees: a drawing's stand-in, moved text at its old place, slide numbers. */
const UNREAD = new Set(['Fallback', 'moveFrom', 'fld', 'pPr'])
/** Placeholders that repeat on every slide. */
const MARGINS = new Set(['hdr', 'ftr', 'dt', 'sldNum'])
/** How a list's item begins in a file; in plain text a space stands there. */
const LIST_TAB = /^([-*•]|\d{1,2}[.)])\t/
const SIGNS = new Map([
  ['br', '\n'],
  ['cr', '\n'],
  ['tab', '\t'],
  ['noBreakHyphen', '-'],
])

/** The paragraphs of a Word file that hold text, those of its tables included. */
export function wordParagraphs(parts: Parts): string[] {
  // Some programs number the main part.
  const main = [...parts.keys()].sort().find((name) => /^word\/document\d*\.xml$/.test(name))
  return paragraphTexts(parts.get(main ?? '')).map((text) => text.replace(LIST_TAB, '$1 '))
}

/** The texts of a presentation's slides, in the order of their numbers. The first of each is its title. */
export function slideTexts(parts: Parts): { title: string; bullets: string[] }[] {
  const slides = [...parts.keys()]
    .filter((name) => /^ppt\/slides\/slide\d+\.xml$/.test(name))
    .sort((a, b) => a.localeCompare(b, 'en', { numeric: true }))
    .map((name) => {
      const [title = 'Slide', ...bullets] = paragraphTexts(parts.get(name))
      return { title, bullets }
    })
  if (!slides.length) throw new StatusError(400, 'that presentation has no slides.')
  return slides
}

function paragraphTexts(xml: Buffer | undefined): string[] {
  const paragraphs: string[] = []
  // A text box holds paragraphs inside a paragraph.
  const begun: string[] = []
  let unread = 0
  let isMargin = false
  const add = (text: string) => {
    if (!unread && !isMargin && begun.length) begun[begun.length - 1] += text
  }
  readXml(xml, {
    open: (element, { type }) => {
      if (UNREAD.has(element)) unread++
      if (element === 'ph') isMargin = MARGINS.has(type)
      if (element === 'p') begun.push('')
      add(SIGNS.get(element) ?? '')
    },
    text: (text, element) => {
      if (element === 't') add(text)
    },
    close: (element) => {
      if (UNREAD.has(element)) unread--
      if (element === 'sp') isMargin = false
      const paragraph = element === 'p' && begun.pop()!.trim()
      if (paragraph) paragraphs.push(paragraph)
    },
  })
  return paragraphs
}
