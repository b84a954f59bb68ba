/** Whether a model's quote stands in a page that was fetched as Markdown. */

const LINK = /(?<!\\)\[((?:\\.|[^[\]\\])*)\]\((?:\\.|[^()\s\\]|\([^()\s]*\))*(?:\s+"[^"]*")?\)/g
const PICTURE = new RegExp(`!${LINK.source}`, 'g')
/** "[[1]](#cite_note-1)", as encyclopedias have it behind every sentence. */
const FOOTNOTE = /\[\\?\[[^[\]]{1,12}\\?\]\]\([^()\s]*(?:\([^()\s]*\)[^()\s]*)*(?:\s+"[^"]*")?\)/g
const ESCAPED = /\\([!-/:-@[-`{-~])/g

/** The words of a page as its reader sees them: links by their text, no pictures, no marks of footnotes. */
export const readable = (markdown: string): string =>
  markdown.replace(PICTURE, '').replace(FOOTNOTE, '').replace(LINK, '$1').replace(ESCAPED, '$1')

/**
 * Words, figures and their units: a model may write all that stands between them otherwise than the page. "5" is no
 * quote of "5.3", nor "can" one of "cannot". Scripts that leave no blanks between their words are read letter by letter.
 */
const WORD =
  /[\p{Script=Latin}\p{Script=Greek}\p{Script=Cyrillic}\p{M}]+|-?\p{N}+(?:[.,]\p{N}+)*|[\p{L}\p{Sc}%‰°]/gu
/** A word that goes on in the next line, as in many PDF files: its hyphen may be the word's own. */
const BROKEN_WORD = /(?<=\p{L})[-\u00ad\u2010][ \t]*\n\s*(?=\p{Ll})/gu
/** Letters and digits: a shorter quote would stand on any page. */
const LEAST = 6
const LEAST_SIGNS = 3
const SIGN_SCRIPT = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/u

/** "CO₂" is CO2 there. Marks of direction, and of where a word may be broken, are not seen. */
function wordsOf(text: string): string {
  const plain = text
    .normalize('NFKC')
    .replace(/\p{Cf}/gu, '')
    .replace(/[‐–−]/g, '-')
  return plain.match(WORD)?.join(' ') ?? ''
}

/** A quote from the middle of a sentence may begin with a capital, or one from its beginning without. */
const eitherBeginning = ([first, ...rest]: string): string[] =>
  [first.toLowerCase(), first.toUpperCase()].map((letter) => ` ${letter}${rest.join('')} `)

/** For a page as `readable` gives it. What was left out of a quote is told by its dots. */
export function quotesOf(page: string): (quote: string) => boolean {
  const pages = [page, page.replace(BROKEN_WORD, '')].map((text) => ` ${wordsOf(text)} `)
  const holds = (words: string) => pages.some((page) => page.includes(words))
  return (quote) => {
    const pieces = readable(quote)
      .split(/…|\.{3}/)
      .map(wordsOf)
      .filter(Boolean)
    const { length } = pieces.join('').replaceAll(' ', '')
    const isLong = length >= (SIGN_SCRIPT.test(quote) ? LEAST_SIGNS : LEAST)
    return isLong && pieces.every((piece) => eitherBeginning(piece).some(holds))
  }
}
