/** In these scripts nothing marks where a word ends, so one may end anywhere. */
export const UNSPACED = String.raw`\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{sc=Thai}\p{sc=Laoo}\p{sc=Khmr}\p{sc=Mymr}\p{sc=Tibt}`

/** Korean has spaces, but its endings cling to words of one or two signs. */
const PAIRED = String.raw`[[\p{L}\p{M}]&&[[${UNSPACED}\p{sc=Hang}]--[\u02b0-\u036f]]]`
const LETTER = String.raw`[[\p{L}\p{M}\p{N}]--${PAIRED}]`
const IS_PAIRED = new RegExp(`^${PAIRED}`, 'v')
const BEYOND_ASCII = /[^\0-\x7f]/
const SHORTEST = 3

/** Whether a word is a piece of a script without spaces. */
export const isPaired = (word: string): boolean => word.charCodeAt(0) > 0x7f && IS_PAIRED.test(word)

/**
 * Makes a function that gives the words of a text for an index: in lower case and in their order, without the
 * short ones and the `stopWords`. `joiners` are the signs that may stand inside a word, as in a pattern's class.
 *
 * Of a script without spaces every two neighbouring signs count as a word, and so does the last sign: each
 * sign then begins one.
 */
export function tokenizer(stopWords: string, joiners = ''): (text: string) => string[] {
  const dropped = new Set(stopWords.split(' '))
  const anyScript = new RegExp(`${PAIRED}+|${LETTER}[${LETTER}${joiners}]*`, 'gv')
  // The same for most texts, and several times as quick.
  const ascii = new RegExp(`[a-z0-9][a-z0-9${joiners}]*`, 'g')
  return (text) => {
    // The Turkish İ would otherwise become an i with a second dot, which nobody types.
    const runs = BEYOND_ASCII.test(text)
      ? text.normalize().toLowerCase().replaceAll('i\u0307', 'i').match(anyScript)
      : text.toLowerCase().match(ascii)
    const words: string[] = []
    for (const run of runs ?? []) {
      if (isPaired(run)) {
        const signs = [...run]
        for (const [at, sign] of signs.entries()) words.push(sign + (signs[at + 1] ?? ''))
      } else if (run.length >= SHORTEST && !dropped.has(run)) words.push(run)
    }
    return words
  }
}
