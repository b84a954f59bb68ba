import type { DocumentIr, DocumentSlide } from '../../../common/documents.ts'
import { isTableRow } from '../../../common/markdown.ts'
import { frontParts, INK, packOffice } from './package.ts'
import { masterAndLayout, PRESENTATION, slideList, slideParts } from './presentation.ts'
import { fittingSize, type Shape, textParagraph } from './shapes.ts'
import { slideTable, tableHeight } from './slide-table.ts'
import { themePart } from './theme.ts'
import { tablesApart } from './word-table.ts'

/** 4:3. */
const SIZE = { width: 9_144_000, height: 6_858_000 }
const COLUMN = { x: 457_200, width: 8_229_600 }

const TITLE: Shape = {
  id: 2,
  name: 'Title 1',
  placeholder: 'title',
  box: { ...COLUMN, y: 274_638, height: 1_143_000 },
  anchor: 'b',
  paragraphs: [],
}
const BODY: Shape = {
  id: 3,
  name: 'Content Placeholder 2',
  placeholder: 'body',
  box: { ...COLUMN, y: 1_600_200, height: 4_525_963 },
  paragraphs: [],
}
/** The text below a table that has one above it, too. */
const BELOW: Shape = { ...BODY, id: 5, name: 'Text 5', placeholder: undefined }
const BAND: Shape = {
  id: 4,
  name: 'Band',
  box: { x: 0, y: 0, width: SIZE.width, height: 137_160 },
  fill: INK.heading,
}
/** A title without bullets opens the presentation or a part of it. */
const LONE_TITLE: Shape = { ...TITLE, box: { ...COLUMN, y: 1_600_200, height: 3_200_400 }, anchor: 'ctr' }

const LONE_TITLE_SIZES = [44, 36, 28, 20, 14]
const TITLE_SIZES = [32, 28, 24, 20, 16, 12]
const BULLET_SIZES = [24, 22, 20, 18, 16, 14, 12, 10]
/** Of the slide's room, what a line of text takes beside a table, and all of them together. */
const LINE_SHARE = 0.13
const MOST_BESIDE = 0.5
/** Between a table and the text below it. */
const GAP = 91_440

const THEME = themePart('Office Theme', {
  dark: INK.heading,
  light: 'EEECE1',
  accents: [INK.accent, 'C0504D', '9BBB59', '8064A2', '4BACC6', 'F79646'],
  link: '0000FF',
  followedLink: '800080',
})

/** Plain slides without their notes. Decks have a writer of their own. */
export function renderPptx({ title, slides }: DocumentIr): Uint8Array {
  return packOffice([
    ...frontParts(PRESENTATION, title),
    ...slideList(slides.length, SIZE),
    ...masterAndLayout([TITLE, BODY, BAND], {
      background: 'FFFFFF',
      title: INK.heading,
      body: INK.text,
      bodySize: BULLET_SIZES[0],
    }),
    THEME,
    ...slides.flatMap((slide, i) => slideParts(i + 1, shapesOf(slide))),
  ])
}

function shapesOf({ title, bullets }: DocumentSlide): Shape[] {
  if (!bullets.length) return [filled(LONE_TITLE, [title], LONE_TITLE_SIZES)]
  const heading = filled(TITLE, [title], TITLE_SIZES)
  const parts = tablesApart(
    bullets.flatMap((text) => (isTableRow(text.split('\n')[0]) ? text.split('\n') : text)),
  )
  const texts = parts.filter((part) => typeof part === 'string')
  const [table, another] = parts.filter((part) => typeof part !== 'string')
  // For several there is no room beside each other: their rows are lines.
  const asLines = (part: (typeof parts)[number]) =>
    typeof part === 'string' ? part : part.rows.map((row) => row.filter(Boolean).join(' · '))
  if (!table || another)
    return [heading, filled(BODY, another ? parts.flatMap(asLines) : bullets, BULLET_SIZES)]
  const before = parts.indexOf(table)
  const [above, below] = [texts.slice(0, before), texts.slice(before)]
  const share = Math.min(LINE_SHARE, MOST_BESIDE / texts.length)
  const [top, bottom] = [above, below].map(({ length }) => Math.round(BODY.box.height * length * share))
  const box = { ...BODY.box, y: BODY.box.y + top, height: BODY.box.height - top - bottom }
  const end = box.y + tableHeight(table, box) + GAP
  // A long table leaves less.
  const room = Math.max(0, Math.min(bottom, BODY.box.y + BODY.box.height - end))
  return [
    heading,
    ...(top ? [filled({ ...BODY, box: { ...BODY.box, height: top } }, above, BULLET_SIZES)] : []),
    { id: 4, name: 'Table', box, xml: slideTable(4, table, box) },
    ...(bottom
      ? [filled({ ...(top ? BELOW : BODY), box: { ...box, y: end, height: room } }, below, BULLET_SIZES)]
      : []),
  ]
}

function filled(shape: Shape, texts: string[], sizes: number[]): Shape {
  const { placeholder } = shape
  const look = {
    size: fittingSize(texts, shape.box, sizes),
    bullet: placeholder !== 'title',
    // Any other takes its colour from the master.
    ...(!placeholder && { color: INK.text }),
  }
  return { ...shape, paragraphs: texts.map((text) => textParagraph(text, look)) }
}
