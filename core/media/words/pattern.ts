/**
 * How the word lists are written: entries between commas, each a piece of a regular expression that matches
 * whole words in any case. Beyond that,
 *
 * - `*` is any run of letters, for endings and for compounds;
 * - a blank is a blank, a hyphen or nothing, and `~` is a blank or a hyphen that must be there;
 * - an accent may be missing, unless its letter stands in brackets.
 */
export interface Language {
  sexual?: string
  /** Words for a child, and ages from 1 to 17. */
  child?: string
  /** Harmless by itself, but no scene for a child. */
  suggestive: string
  /** Refused in edits only. */
  swimwear: string
  /**
   * Words that mean something harmless in another language, as "Kind" does in English. They count only
   * beside a word from this language's own lists above, so those must hold no word of other languages.
   */
  ambiguous?: { child?: string; suggestive?: string }
}

const LETTER = '[\\p{L}\\p{N}]'
/** `\b` knows no accented and no Arabic letters. */
export const WORD_START = `(?<!${LETTER})`
export const WORD_END = `(?!${LETTER})`

/** Spelled out: Unicode's classes, a thousand times over, take a second to compile. */
const SIGNS: Record<string, string> = {
  '*': '[0-9a-zß-ɏء-ي]{0,30}',
  ' ': '[ ‐-―-]?',
  '~': '[ ‐-―-]',
  ä: '(?:ä|ae?)',
  ö: '(?:ö|oe?)',
  ü: '(?:ü|ue?)',
  ß: '(?:ß|ss)',
  أ: '[أا]',
  إ: '[إا]',
  ة: '[ةه]',
  ي: '[يى]',
}

function expand(sign: string): string {
  if (sign.length > 1) return sign
  const bare = sign.normalize('NFD')[0]
  return SIGNS[sign] ?? (bare === sign ? sign : `[${sign}${bare}]`)
}

export const entriesOf = (list: string): string[] => list.split(',').map((entry) => entry.trim())

/** Finds the first word of a text that stands in any of the lists; with no list, nothing. */
export function anyOf(lists: (string | undefined)[], flags = 'iu'): RegExp {
  const entries = lists.flatMap((list) => (list ? entriesOf(list) : []))
  const source = entries.join('|').replace(/\[[^\]]*\]|./gu, expand) || '(?!)'
  return new RegExp(`${WORD_START}(?:${source})${WORD_END}`, flags)
}

/** The ages of a child, in digits. */
export const DIGITS = '1[0-7]|0?[1-9]'
