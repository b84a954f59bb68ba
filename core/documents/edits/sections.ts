/** The headings and paragraphs of the studio's own Word documents, in the order in which edits count them. */
import type { DocumentSection } from '../../../common/documents.ts'
import { asText } from '../../../common/text.ts'
import { refuse } from '../model.ts'
import {
  HEADING_MARK,
  isBoldLine,
  isChapterMarked,
  isNextChapter,
  isShortLine,
  numberingOf,
} from './headings.ts'
import { isWish } from './place.ts'

/** A bold line within a text. */
const LOWEST = 10

const isMarked = (text: string) => HEADING_MARK.test(text)

/** Each heading and paragraph, and how to write it over. */
const placesOf = (sections: DocumentSection[]): { text: string; put(text: string): void }[] =>
  sections.flatMap((section) => [
    ...(section.heading
      ? [{ text: section.heading, put: (text: string) => (section.heading = text.replace(HEADING_MARK, '')) }]
      : []),
    ...section.paragraphs.map((text, i) => ({ text, put: (text: string) => (section.paragraphs[i] = text) })),
  ])

export const textsOf = (sections: DocumentSection[]): string[] => placesOf(sections).map(({ text }) => text)

export const setText = (sections: DocumentSection[], index: number, text: string): void =>
  placesOf(sections)[index].put(text)

/** For each of these texts its level as a heading: 1 for that of a section, and 0 for none. */
export const headingLevels = (sections: DocumentSection[]): number[] =>
  sections.flatMap(({ heading, paragraphs }) => [
    ...(heading ? [1] : []),
    ...paragraphs.map((text) => (isBoldLine(text) ? LOWEST : (/^#+(?= )/.exec(text)?.[0].length ?? 0))),
  ])

/** Its first text, and the index behind its last. A section goes by its heading or its number from 0; without one, all do. */
export function placeOfSection(sections: DocumentSection[], wish: unknown): { start: number; end: number } {
  const lengthOf = (some: DocumentSection[]) => textsOf(some).length
  if (!isWish(wish)) return { start: 0, end: lengthOf(sections) }
  const named = sections.findIndex(
    ({ heading }) => heading.toLowerCase() === asText(wish).trim().toLowerCase(),
  )
  const index = named >= 0 ? named : Number(wish)
  if (!(index in sections)) {
    const headings = sections.map(({ heading }, i) => `${i} "${heading}"`).join(', ')
    refuse(`no section "${asText(wish)}". Sections: ${headings}.`)
  }
  return { start: lengthOf(sections.slice(0, index)), end: lengthOf(sections.slice(0, index + 1)) }
}

/** A heading like those of the sections begins a new one. Right above a part of a chapter it is another part. */
export function putText(sections: DocumentSection[], at: number, given: string): void {
  const text = asPartAbove(textsOf(sections)[at], given)
  const heading = headingLike(sections, at, text)
  const own = heading ? text.replace(/^.*\n*/, '') : text
  const paragraphs = own ? [own] : []
  if (at === 0 && (heading || sections[0].heading)) {
    sections.unshift({ heading, paragraphs })
    return
  }
  let start = 0
  for (const [i, section] of sections.entries()) {
    const first = start + (section.heading ? 1 : 0)
    start = first + section.paragraphs.length
    if (at > start) continue
    const below = section.paragraphs.splice(at - first)
    if (heading) sections.splice(i + 1, 0, { heading, paragraphs: [...paragraphs, ...below] })
    else section.paragraphs.push(...paragraphs, ...below)
    return
  }
}

function asPartAbove(next = '', text: string): string {
  const [mark] = /^#{3,6} /.exec(next) ?? []
  if (mark) return text.replace(/^##? /, mark)
  return isBoldLine(next) ? text.replace(/^##? +(.+)/, '**$1**') : text
}

/** The heading with which a text begins, where it is marked, or numbered like those of the sections. */
export function headingLike(sections: DocumentSection[], at: number, text: string): string {
  const [first] = text.split('\n', 1)
  const words = first.replace(HEADING_MARK, '')
  const headings = sections.map(({ heading }) => heading).filter(Boolean)
  const isChapter =
    isChapterMarked(first) && !sections.some(({ paragraphs }) => paragraphs.some(isChapterMarked))
  const isNumbered = isShortLine(words) && (isMarked(first) || !isStep(sections, at, text))
  const numbering = isNumbered && numberingOf(words)
  const isLike = isChapter || headings.some((heading) => numbering && numberingOf(heading) === numbering)
  return headings.length && isLike ? words : ''
}

/** "2. Drive" behind "1. Pack", or what begins to count again within a chapter. */
function isStep(sections: DocumentSection[], at: number, text: string): boolean {
  const above = textsOf(sections).slice(0, at)
  const levels = headingLevels(sections)
  const isAlike = (other = '') => numberingOf(other) === numberingOf(text)
  const last = above.findLast((other, index) => levels[index] > 0 && isAlike(other)) ?? ''
  return (!levels[at - 1] && isAlike(above.at(-1))) || !isNextChapter(text, last)
}
