const MAX_QUOTE = 4000

/** A selected text as a Markdown quote. */
export const quoteSelection = (text: string): string =>
  text
    .slice(0, MAX_QUOTE)
    .split(/\r?\n/)
    .map((line) => (line ? `> ${line}` : '>'))
    .join('\n')
