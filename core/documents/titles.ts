/** Which of two titles says what the other does. */
import { withoutMarks } from '../../common/marked-text.ts'
import { stemOf } from '../../common/stems.ts'
import { UNSPACED } from '../../common/words.ts'

/** Chinese has no blanks between its words, so each sign is one. */
const WORDS = new RegExp(String.raw`[${UNSPACED}]|[[\p{L}\p{N}]--[${UNSPACED}]]+`, 'gv')
const wordsOf = (text: string): string[] => withoutMarks(text).toLowerCase().match(WORDS)?.map(stemOf) ?? []

/** "Invoice 2027-003" says all that "INVOICE" does. */
export function saysAll(title: string, other: string): boolean {
  const [all, some] = [title, other].map(wordsOf)
  return some.length > 0 && some.every((word) => all.includes(word))
}
