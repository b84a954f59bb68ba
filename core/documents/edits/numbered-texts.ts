/** Steps and clauses that are numbered by hand, or by Word. */
import { monthOf } from './headings.ts'

/** "4. ", "§ 4 " or "Step 4: ", but not "4 eggs". A heading may be marked as such. */
const NUMBER = /^(?:#{1,6} +|\*\*)?(\D{0,12}?|\d+\.)(\d+)(?:([.):])(?!\d)|(?<=\D\d+) )/

/** As it is written, without the marks of a heading. */
export const numberAtStart = (text: string): string | undefined =>
  NUMBER.exec(text)?.slice(1).join('') || undefined

/** "3 Results": among other texts than headings it may be a count. */
const BARE = /^(?:#{1,6} +)?(\d+) (?=\p{Lu})/u

/**
 * Finds the one text whose number is so many steps from that of another: "4. Water the plants." follows "3. Sort the
 * rubbish.", and "3. May" a day of that month. `counted` is what Word counts for each text.
 */
export function numberedPlaces(texts: string[], counted: string[], isHeading: (index: number) => boolean) {
  const numberOf = (line: string, step = 0) => {
    const [, sign, number, end = ' '] = NUMBER.exec(line) ?? ['', '', BARE.exec(line)?.[1]]
    return number && sign + (Number(number) + step) + end + monthOf(line)
  }
  const numbers = texts.map((text, index) => {
    const lines = [`${counted[index] ?? ''} ${text}`.trimStart(), ...text.split('\n')]
    return lines.map((line) => (BARE.test(line) && !isHeading(index) ? undefined : numberOf(line)))
  })
  return (text: string, step: number): number | undefined => {
    const wanted = numberOf(text, step)
    const found = wanted ? [...numbers.keys()].filter((index) => numbers[index].includes(wanted)) : []
    return found.length === 1 ? found[0] : undefined
  }
}
