/** Where a chapter goes that is to follow the heading of another: behind the text of that. */
import { asChapter, isPartMarked, isPartNumbered, isShortLine, numberingOf } from './headings.ts'
import type { numberedPlaces } from './numbered-texts.ts'

/** A heading of a lower level parts a chapter. */
const CHAPTER = 2

export interface Outline {
  texts: string[]
  /** The level of a heading: up to 2 for a title or a chapter, and more for a part of one; 0 for any other text. */
  levelOf(index: number): number
  /** What Word counts for each text. */
  numbers: string[]
  placeOf: ReturnType<typeof numberedPlaces>
}

export const levelsOf = ({ texts, levelOf }: Outline): number[] => texts.map((_, index) => levelOf(index))

/** The last of the highest headings. The first of all may be a title above them. */
export function lastChapter(levels: number[]): number | undefined {
  const [, ...others] = levels.filter((level) => level > 0)
  return others.length ? levels.lastIndexOf(Math.min(...others)) : undefined
}

/**
 * The place and the text of a chapter like the one whose heading lies right above `at`, and the heading that it looks like;
 * nothing where the text is none.
 */
export function asNextChapter(given: string, at: number, outline: Outline) {
  const { texts, numbers, levelOf } = outline
  const heading = `${numbers[at - 1] ?? ''} ${texts[at - 1]}`.trim()
  const level = levelOf(at - 1)
  const clause = clauseWith(heading, at, outline)
  // "4. Press the button." is a step.
  const isClause = clause.hasText && isShortLine(given.split('\n', 1)[0])
  const text = (isClause || level) && asChapter(given, heading, texts[at] ?? '')
  const isPart = (isPartMarked(given) || isPartNumbered(given, heading)) && level <= CHAPTER
  // "2.3 Tools" goes behind "2.2 Rooms" and its text.
  const from = isPart ? Math.max(at, (outline.placeOf(given, -1) ?? 0) + 1) : at
  // "### Overview" alone is for the text that stands there.
  if (!text || (isPart && from === at && !given.includes('\n'))) return
  const levels = levelsOf(outline)
  const isAboveAll = !numberingOf(heading) && isTitle(levels, at - 1)
  const endsText = (other: number) => other > 0 && (!level || isPart || isAboveAll || other <= level)
  const end = levels.findIndex((other, index) => index >= from && (endsText(other) || index === clause.next))
  const like = isAboveAll ? lastChapter(levels) : level && !isPart ? at - 1 : undefined
  const own = isPart && level && !isPartMarked(text) ? `### ${text}` : text
  return { at: end < 0 ? texts.length : end, text: own, like }
}

/** Clauses that are numbered by hand may look like their texts: then these lie between one number and the next. */
function clauseWith(heading: string, at: number, { numbers, placeOf }: Outline) {
  const following = placeOf(heading, 1) ?? 0
  // A number by hand does not go on in a list that Word counts.
  const next = !numbers[at - 1] === !numbers[following] ? following : 0
  return { next, hasText: (placeOf(heading, -1) ?? at) < at - 2 || next > at }
}

/** Whether all other headings come behind that one, and are lower. */
const isTitle = (levels: number[], index: number): boolean =>
  levels[index] > 0 &&
  levels.every((level, other) => !level || other === index || (other > index && level > levels[index]))
