/** The letters of a Word document, as a text in Markdown marks them. */
import { type MarkedPiece, markedPieces } from '../../../common/marked-text.ts'
import { readsFromRight } from '../direction.ts'
import { esc, INK } from './package.ts'
import { formulasApart, PLACE, wordFormula } from './word-formula.ts'

export const BOLD = '<w:b/><w:bCs/>'
export const CODE = '<w:rFonts w:ascii="Courier New" w:hAnsi="Courier New" w:cs="Courier New"/>'

/** In the order in which the settings of letters stand. */
const LOOKS: [is: (piece: MarkedPiece) => unknown, look: string][] = [
  [({ isCode }) => isCode, CODE],
  [({ isBold }) => isBold, BOLD],
  [({ isItalic }) => isItalic, '<w:i/><w:iCs/>'],
  [({ isStruck }) => isStruck, '<w:strike/>'],
  [({ address }) => address, `<w:color w:val="${INK.heading}"/><w:u w:val="single"/>`],
  [({ script }) => script === 'sup', '<w:vertAlign w:val="superscript"/>'],
  [({ script }) => script === 'sub', '<w:vertAlign w:val="subscript"/>'],
]

export function runOf(text: string, look = ''): string {
  const content = text.split(/(\t|\r\n?|\n)/).map((words, i) => {
    if (i % 2) return words === '\t' ? '<w:tab/>' : '<w:br/>'
    return `<w:t xml:space="preserve">${esc(words)}</w:t>`
  })
  return `<w:r>${look && `<w:rPr>${look}</w:rPr>`}${content.join('')}</w:r>`
}

/** In the long form of a field: some readers leave out the words of a `fldSimple`. */
export function linkTo(address: string, runs: string): string {
  const mark = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`
  const target = `<w:r><w:instrText xml:space="preserve"> HYPERLINK "${esc(address)}" </w:instrText></w:r>`
  return mark('begin') + target + mark('separate') + runs + mark('end')
}

/** Stands where a footnote is named, until `word-footnotes.ts` knows its text. */
export const noteNamed = (name: string) => `<note name="${name}"/>`
export const NOTE_NAMED = /<note name="([^"]+)"\/>/g

export function wordRuns(given: string): string {
  const { text, formulas } = formulasApart(given, wordFormula)
  const direction = readsFromRight(given) ? '<w:rtl/>' : ''
  const runs = markedPieces(text).map((piece) => {
    if (piece.note) return noteNamed(piece.note)
    const look = LOOKS.flatMap(([is, look]) => (is(piece) ? look : [])).join('') + direction
    const [first, ...others] = piece.text.split(PLACE).map((words) => runOf(words, look))
    const run = [first, ...others.map((next) => formulas.shift() + next)].join('')
    return piece.address ? linkTo(piece.address, run) : run
  })
  return runs.join('')
}
