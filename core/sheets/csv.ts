/** Delimited text, row by row. Nothing in it is an error. */

const DELIMITERS = [',', ';', '\t', '|']
const SNIFF_SAMPLE = 8192
/** An amount between other signs: the comma in it stands before the decimals. */
const DECIMAL_COMMA = /(?<=[;\t|]"?[-+]?[\d.]*\d),(?=\d+(?: ?(?:€|[A-Z]{3}))?"?(?:[;\t|\r]|$))/gm

/**
 * The one by which most lines at the beginning have the same number of fields; of equals the one that makes
 * more fields, then the first. A comma may also stand in names and amounts.
 */
export function sniffDelimiter(text: string): string {
  const beginning = text.slice(0, SNIFF_SAMPLE).replace(DECIMAL_COMMA, '.')
  let best = { delimiter: DELIMITERS[0], lines: 0, fields: 0 }
  for (const delimiter of DELIMITERS) {
    const rows: number[] = []
    parseCSV(beginning, delimiter, ({ length }) => rows.push(length))
    if (text.length > SNIFF_SAMPLE && rows.length > 1) rows.pop()
    for (const [fields, { length: lines }] of Map.groupBy(rows, (fields) => fields))
      if (fields > 1 && (lines > best.lines || (lines === best.lines && fields > best.fields)))
        best = { delimiter, lines, fields }
  }
  return best.delimiter
}

/** Fields are not trimmed. A quote that is never closed takes the rest of the text into its field. */
export function parseCSV(text: string, delimiter: string, onRow: (fields: string[]) => void) {
  let unterminatedQuote = false
  let at = 0

  function quoted(): string {
    const from = at + 1
    let end = text.indexOf('"', from)
    while (end >= 0 && text[end + 1] === '"') end = text.indexOf('"', end + 2)
    unterminatedQuote = end < 0
    at = unterminatedQuote ? text.length : end + 1
    return text.slice(from, unterminatedQuote ? undefined : end).replaceAll('""', '"')
  }

  function plain(): string {
    const from = at
    while (at < text.length && text[at] !== delimiter && text[at] !== '\n' && text[at] !== '\r') at++
    return text.slice(from, at)
  }

  while (at < text.length) {
    const fields: string[] = []
    do fields.push(text[at] === '"' ? quoted() + plain() : plain())
    while (text[at++] === delimiter)
    if (text[at - 1] === '\r' && text[at] === '\n') at++
    const isEmptyLastLine = at >= text.length && fields.length === 1 && !fields[0]
    if (!isEmptyLastLine) onRow(fields)
  }
  return { unterminatedQuote }
}
