/** Headings and clauses, as people write them and as models give them. */

/** How a clause or a point of a list is numbered by hand: "4. ", "4.2 ", "§ 4 ", "Art. 4 ", "b) ". */
const NUMBERING = /^(?:(?:§|\p{L}{3,10}\.?)\s*)?(?:\d+[a-z]?(?:\.\d+)*[.):]?|\(?[a-z\d]{1,2}\))(?=\s)/iu
export const LONGEST_HEADING = 80

/** "3. May" in the languages that write a day with a point. */
const DAY =
  /^(?:#{1,6} +|\*\*)?\d{1,2}\. ?(jan(?:uary?|uar)?|feb(?:ruary?|ruar)?|mar(?:ch|t|ts|s)?|märz|apr(?:il)?|ma[ijy]|june?|juni|july?|juli|aug(?:ust)?|sept?(?:ember)?|o[ck]t(?:ober)?|nov(?:ember)?|de[cz](?:ember)?)(?!\p{L})/iu

/** The month of a text that begins with a day, whose number is none of a clause or a step; else empty. */
export const monthOf = (text: string): string => DAY.exec(text)?.[1].toLowerCase() ?? ''

/** "## Noise", or "[no. 5] Noise" where Word counts the clauses. */
export const HEADING_MARK = /^(?:#{1,6} +|\[no\. [^\]]+\] ?)/
const PART_OF_CHAPTER = /^#{3,6} +/
export const isChapterMarked = (text: string): boolean => /^##? /.test(text)
/** "### Winter" parts the text of a chapter. */
export const isPartMarked = (text: string): boolean => PART_OF_CHAPTER.test(text)

/** The same for all clauses that are numbered alike, and for all days. */
export const numberingOf = (text: string): string =>
  monthOf(text)
    ? 'day'
    : (NUMBERING.exec(text)?.[0] ?? '').replace(/\d+[a-z]?/gi, '1').replace(/^\(?[a-z]\)/i, 'a)')

/** More than any chapter has parts. */
const PARTS = 1000

/** By which clauses follow each other: "2.10" is more than "2.9", and "3a" than "3". */
const numberIn = (text: string) => {
  const [, number, letter = ''] = /(\d[\d.]*)([a-z]?)\D*$/i.exec(NUMBERING.exec(text)?.[0] ?? '') ?? []
  const parts = number?.split('.').filter(Boolean) ?? [Number.NaN]
  return parts.reduce((sum: number, part) => sum * PARTS + Number(part), 0) + (letter ? 0.5 : 0)
}

/** "3.1 Numbers" below "3 Results". */
export function isPartNumbered(text: string, heading: string): boolean {
  const [chapter] = /^[\d.]*\d(?=\.?\s)/.exec(heading) ?? []
  return !!chapter && text.startsWith(`${chapter}.`) && /^\d/.test(text.slice(chapter.length + 1))
}

/** The jobs of a CV and the days of a diary may follow each other in any order. */
const isDated = (text: string) => monthOf(text) !== '' || /^(?:19|20)\d\d\b/.test(text)

/**
 * Whether a numbered text may be the chapter below that heading. "1. Pack" behind "2. Trip" is a step, and so are several
 * lines with numbers; "5 people came" is neither.
 */
export function isNextChapter(text: string, heading: string): boolean {
  const [first, second = ''] = text.split(/\s*\n\s*/)
  const numbering = numberingOf(first)
  const isCount = (line: string, above: string) => numbering === '1' && numberIn(line) > numberIn(above) + 1
  if (numberingOf(second) === numbering && !isCount(second, first)) return false
  if (isDated(first) && isDated(heading)) return true
  return !(numberIn(first) <= numberIn(heading) || isCount(first, heading))
}

/** Where Word counts the clauses, a number of its own would be a second one. */
export const withoutNumbering = (text: string): string => text.replace(NUMBERING, '').trimStart()

export const isShortLine = (line: string): boolean => line.length < LONGEST_HEADING && !/[.,;:!?]$/.test(line)

/** "Payment\nBills are due within 14 days." An address has no sentence. */
export function isTitled(text: string): boolean {
  const [first, ...others] = text.split(/\s*\n\s*/)
  return isShortLine(first) && others.some((line) => /[.!?]$/.test(line))
}

/** A text of several lines that begins with a name, as a job in a CV. */
const isEntry = ([first, ...others]: string[]) =>
  others.length > 0 && isShortLine(first) && numberingOf(first) === '' && !/^(?:[-*•] |\|)/.test(first)

/** Models also write a heading as a bold line. */
export const isBoldLine = (text: string): boolean => /^\*\*[^*\n]+\*\*$/.test(text)

/**
 * The text of a new chapter beside that of this heading, with a mark at its own; nothing when it is none. `below` is
 * what stands under the heading: among entries a text with a title is one more.
 */
export function asChapter(text: string, heading: string, below: string): string | undefined {
  if (HEADING_MARK.test(text)) return text
  const numbering = numberingOf(text)
  const isBold = isBoldLine(heading)
  const mark = PART_OF_CHAPTER.exec(heading)?.[0] ?? ''
  const plain = heading.slice(isBold ? 2 : mark.length)
  const isChapter = numbering
    ? isPartNumbered(text, plain) || (numbering === numberingOf(plain) && isNextChapter(text, plain))
    : isTitled(text) && !isEntry(below.split('\n'))
  if (!isChapter) return
  if (isBold) return text.replace(/^[^*\n]+/, '**$&**')
  return (mark || (numbering ? '' : '## ')) + text
}
