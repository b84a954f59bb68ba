/** The lists of a Word document. Word itself draws their bullets, and counts their numbers. */
import { HEADING_MARK, monthOf, numberingOf, withoutNumbering } from '../edits/headings.ts'
import { asPoint, isPoint } from '../edits/rows-and-points.ts'
import { hasHeadingStyle } from './heading-styles.ts'
import type { Block } from './word.ts'

/** Some programs give each heading the list 0, which is none. */
export const LISTED =
  /<w:numPr\b(?!>(?:<w:ilvl [^>]*>)?<w:numId w:val="0")|<w:pStyle w:val="(?:List(?:Bullet|Number)|Aufz)/
const LIST_MARK = /^(?:[-*•]|\d{1,3}[.)])\s+/
const BULLET = /^[-*•]\s+/

const NUMBER = /^[^\d\s-]*\s?(\d+)/
const numberAt = (text = '') => Number(NUMBER.exec(text)?.[1] ?? Number.NaN)
/** Points that a model may add or miscount. */
const MOST_AHEAD = 5

/** The text as one more point where that is one. Word itself draws most marks, and counts most numbers. */
export function textLike(text: string, like: Block): string {
  const numbering = numberingOf(text)
  const [own, counted] = [text, like.number].map(numberAt)
  // "§ 1 of the house rules" behind § 2 is a name. In a list, models begin to count again.
  if ((own < counted && hasHeadingStyle(like)) || own > counted + MOST_AHEAD) return text
  // "30 days" begins with no number of a clause, but "3 Sources" with that of a chapter.
  const isNumber = /\D/.test(numbering) || (hasHeadingStyle(like) && /^\d+ \p{Lu}/u.test(text))
  if (like.number && isNumber && numbering === numberingIn(like)) return withoutNumbering(text)
  if (!like.number && !LISTED.test(like.xml)) return asPoint(text, like.texts[0])
  return text.replace(like.number === '' || monthOf(text) ? BULLET : LIST_MARK, '')
}

/** The text in place of that of a paragraph: marks that this one did not have are those of Word. */
export function textInPlace(text: string, old: Block): string {
  const [words] = old.texts
  const own = HEADING_MARK.test(words) ? text : text.replace(HEADING_MARK, '')
  if (LIST_MARK.test(words) || (!old.number && !LISTED.test(old.xml))) return own
  return textLike(own, old)
}

/** As a person reads it. */
export const numberingIn = ({ number, texts }: Block) =>
  numberingOf(number ? `${number} ${texts[0]}` : texts[0])

/**
 * Tells the points of lists in which a new text has no place: "1. Call" below a list of three steps would be counted as
 * the fourth, and has no bullet.
 */
export function ofOtherLists(blocks: Block[], place: number, text: string, isBefore: boolean) {
  const at = place + (isBefore ? 0 : 1)
  const beside = blocks.slice(Math.max(0, at - 1), at + 1)
  const last = blocks.slice(0, at).findLast(({ number }) => number)
  const goesOn = numberAt(last?.number) + 1 === numberAt(text)
  // Right below a bullet "1 egg" and "1. May" are points like it.
  const hasNumber = /^\d/.test(text)
  const isStep = hasNumber && isPoint(text) && !monthOf(text)
  const hasBullet = ({ number, xml }: Block) => number === '' && LISTED.test(xml)
  return (block: Block): boolean => {
    if (hasHeadingStyle(block)) return false
    if (beside.includes(block)) return isStep && hasBullet(block) && !isPoint(block.texts[0])
    return block.number ? !goesOn : hasBullet(block) && hasNumber
  }
}
