/**
 * Adds a paragraph to a Word document that somebody else made, or a row to a table in it. `edits/place.ts` says where it
 * goes, and `new-line.ts` how it looks.
 */
import { withoutBoldMarks } from '../../../common/marked-text.ts'
import { asText } from '../../../common/text.ts'
import { HEADING_MARK, isShortLine } from '../edits/headings.ts'
import type { Op } from '../edits/operations.ts'
import { hasWords } from '../edits/paragraph-edits.ts'
import { isWish, placedParagraph, tellPlace, wordsNamed } from '../edits/place.ts'
import { isPoint } from '../edits/rows-and-points.ts'
import { refuse } from '../model.ts'
import { headingLevel } from './heading-styles.ts'
import { textLike } from './list-marks.ts'
import { elementOf } from './markup.ts'
import { gapFor, isParagraph, paragraphFor, withNewLine } from './new-line.ts'
import { partsOf, putTable } from './new-table.ts'
import { paragraphLike } from './paragraph.ts'
import { withTextInCell } from './table-rows.ts'
import { asInFile, type Block, blockAt, blockOf, blocksIn, type WordText } from './word.ts'

/** Models also write a heading as a bold line above its text. */
const BOLD_HEADING = /^\*\*([^*\n]*[^*\n.!:])\*\*(?= *\n)/

const PICTURE_OR_TABLE = /<(?:\w+:)?(?:drawing|pict|object|tbl)\b/

/** Where it was asked for, else below the last thing that is there to see. It looks like its neighbours. */
export function addParagraph(doc: WordText, op: Op) {
  const texts = doc.blocks.flatMap(({ texts }) => texts)
  if (isWish(op.section)) refuse('add_paragraph knows no sections in this file: say where with "after".')
  const words = wordsNamed(op)
  const isBesideLines =
    !!words && texts.some((text, i) => `${text}${texts[i + 1]}`.includes('\n') && hasWords(words, [text]))
  const place = {
    ...op,
    text: typeof op.text === 'string' && !isBesideLines ? op.text.replace(BOLD_HEADING, '## $1') : op.text,
    after: asInFile(op.after),
    before: asInFile(op.before),
  }
  const owners = doc.blocks.flatMap((block) => block.texts.map(() => block))
  const { at, text, entry, like } = placedParagraph(place, texts.map(asInFile) as string[], {
    levelOf: (index) => (isParagraph(owners[index]) ? headingLevel(owners[index]) : 0),
    tables: tablesOf(doc.blocks),
    numbers: owners.map(({ number = '' }) => number),
  })
  const parts = partsOf(text)
  const paragraphs = parts.filter((part) => typeof part === 'string')
  const hasTable = paragraphs.length < parts.length
  const inCell = !hasTable && !text.includes('\t') && addInCell(doc, paragraphs, place, at)
  if (inCell) return inCell
  const isAfter = !!entry || isWish(op.after)
  const points = paragraphs.filter(isPoint)
  const isInList = points.length > 1 && points.length === paragraphs.length
  for (const [i, own] of paragraphs.entries()) {
    const model = i === 0 && like !== undefined ? owners[like] : undefined
    const isNoPoint = (hasTable || points.length > 0) && !isPoint(own)
    putParagraph(doc, own, at + i, { isAfter: i > 0 || isAfter, isInList, isNoPoint, model })
  }
  // Tables come last: a text below one would else look like its cells.
  let next = at
  for (const part of parts) next += typeof part === 'string' ? 1 : putTable(doc.blocks, part, next)
  const change = `paragraph added${tellPlace(texts.toSpliced(at, 0, text), at)}`
  return { change, from: at, last: next - 1 }
}

/** The rows of each table, with their places among all texts. */
function tablesOf(blocks: Block[]): { index: number; cells: string[] }[][] {
  let count = 0
  return blocks.flatMap(({ xml, texts }) => {
    const start = count
    count += texts.length
    if (elementOf(xml)?.name !== 'tbl') return []
    return [texts.map((row, i) => ({ index: start + i, cells: row.split('\t') }))]
  })
}

function addInCell({ blocks }: WordText, added: string[], op: Op, at: number) {
  const { after } = op
  const words = wordsNamed(op)
  if (!words) return
  const { place, own } = blockAt(blocks, after ? at - 1 : at)
  const xml = withTextInCell(blocks[place], own, added, { words, isBefore: !after })
  if (!xml) return
  blocks[place] = blockOf(xml, blocks[place].headings)
  const change = `paragraph added ${after ? 'after' : 'before'} "${words}", in a cell of a table`
  return { change, last: added.at(-1)! }
}

/** `at` counts the texts of the document. Between two of them, the new one goes with that above it or below it. */
function putParagraph(
  { xml, body, blocks }: WordText,
  given: string,
  at: number,
  { isAfter, model, ...kind }: { isAfter: boolean; isInList: boolean; isNoPoint: boolean; model?: Block },
): void {
  const words = asText(asInFile(given))
  const text = HEADING_MARK.test(words) ? withoutBoldMarks(words.replace(HEADING_MARK, '')) : words
  const count = blocks.reduce((sum, { texts }) => sum + texts.length, 0)
  if (at < count || isAfter) {
    const { place, own } = blockAt(blocks, isAfter ? at - 1 : at)
    const like = model ?? paragraphFor(blocks, place, given, { isBefore: !isAfter, ...kind })
    const line = withNewLine(blocks[place], own, like ? textLike(text, like) : text, {
      isBefore: !isAfter,
      like: like?.xml,
      gap: gapFor(blocks, like),
    })
    const old = blocks[place]
    const number = countedLike(text, like)
    const added = blocksIn(line, old.headings)
    blocks.splice(place, 1, ...added.map((own) => (own.xml === old.xml ? old : { ...own, number })))
  } else {
    const last = blocks.findLastIndex(({ xml, texts }) => texts.length || PICTURE_OR_TABLE.test(xml))
    const lastText = blocks.findLastIndex(({ xml, texts }) => texts.length && elementOf(xml)?.name === 'p')
    // A sentence below a list of words ends it.
    const isNoPoint = kind.isNoPoint || (!isShortLine(text) && isShortLine(blocks[lastText]?.texts[0] ?? ''))
    const like =
      model ?? paragraphFor(blocks, lastText, given, { ...kind, isNoPoint: isNoPoint && !isPoint(text) })
    const paragraph = like
      ? paragraphLike(like.xml, elementOf(like.xml)!, textLike(text, like))
      : paragraphLike(xml, body, text)
    const added = blockOf(paragraph, blocks[0]?.headings)
    blocks.splice(last + 1, 0, { ...added, number: countedLike(text, like) })
  }
}

/** What Word will count for a new text, as its author gave it. */
const countedLike = (text: string, like?: Block) => like?.number && /^\S*\d\S*/.exec(text)?.[0]
