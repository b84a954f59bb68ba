/** What stands where on the slides of a deck. Lengths are EMU, sizes of text points. */
import { THEMES, type Theme } from '../../common/deck-themes.ts'
import type { DeckContent, DeckSlide } from '../../common/decks.ts'
import {
  type Box,
  BULLET_GAP,
  fitsInto,
  fittingSize,
  type Shape,
  slideNumber,
  type TextLook,
  textParagraph,
} from '../documents/write/shapes.ts'

/** 16:9. */
export const SLIDE = { width: 12_192_000, height: 6_858_000 }

const MARGIN = 685_800
/** Text begins this far inside its box. */
const INSET = 91_440
const COLUMN = { x: MARGIN, width: SLIDE.width - 2 * MARGIN }
const EDGE = 109_728
const RULE = { x: MARGIN + INSET, width: 731_520, height: 45_720 }
const FOOT = { y: 6_355_080, height: 320_040 }
const NUMBER_WIDTH = 914_400

const CONTENT = {
  title: { ...COLUMN, y: 320_040, height: 1_097_280 },
  rule: { ...RULE, y: 1_481_328 },
  body: { ...COLUMN, y: 1_828_800, height: 4_434_840 },
}

const PANEL_X = 9_601_200
const COVER_COLUMN = { x: MARGIN, width: PANEL_X - 2 * MARGIN }
const COVER = {
  title: { ...COVER_COLUMN, y: 914_400, height: 2_468_880 },
  rule: { ...RULE, y: 3_520_440 },
  body: { ...COVER_COLUMN, y: 3_749_040, height: 2_468_880 },
  stripe: { x: PANEL_X - EDGE, y: 0, width: EDGE, height: SLIDE.height },
  panel: { x: PANEL_X, y: 0, width: SLIDE.width - PANEL_X, height: SLIDE.height },
}

const BAND = { y: 1_828_800, height: 1_828_800 }
const SECTION = {
  band: { ...BAND, x: 0, width: SLIDE.width },
  stripe: { x: 0, y: BAND.y + BAND.height, width: SLIDE.width, height: EDGE / 2 },
  title: { ...COLUMN, ...BAND },
  body: { ...COLUMN, y: 4_023_360, height: 2_240_280 },
}

const TITLE_SIZES = [32, 28, 24]
const LARGE_TITLE_SIZES = [40, 36, ...TITLE_SIZES]
const BULLET_SIZES = [20, 16, 14, 12]
/** In characters. A slide's longest bullet sets the size for all of them. */
const LONG_BULLET = 120
const VERY_LONG_BULLET = 200
/** The room above a bullet, in sizes of its text: a few of them stand wider apart. */
const GAPS = [1.6, 1.2, 0.8]
/** A cover or a section shows no smaller text than this: with more to say it is drawn as any other slide. */
const SMALLEST_BELOW_TITLE = 14
const FOOT_SIZE = 11

type Unnumbered = Omit<Shape, 'id'>

const numbered = (shapes: Unnumbered[]): Shape[] => shapes.map((shape, i) => ({ ...shape, id: i + 2 }))

/** What a slide starts from that somebody adds later. */
export function masterShapes(deck: DeckContent): Shape[] {
  const theme = THEMES[deck.theme]
  return numbered([
    { name: 'Title', placeholder: 'title', box: CONTENT.title, anchor: 'b', paragraphs: [] },
    { name: 'Body', placeholder: 'body', box: CONTENT.body, paragraphs: [] },
    { name: 'Rule', box: CONTENT.rule, fill: theme.accent },
    { name: 'Edge', box: { x: 0, y: 0, width: EDGE, height: SLIDE.height }, fill: theme.accent },
    ...foot(deck),
  ])
}

/** `ownLook`: the slide brings its decoration along, and shows none of the master's. */
export function slideShapes(deck: DeckContent, index: number): { shapes: Shape[]; ownLook: boolean } {
  const slide = deck.slides[index]
  const theme = THEMES[deck.theme]
  const sizes = slide.layout === 'title' || index === 0 ? LARGE_TITLE_SIZES : TITLE_SIZES
  const hasRoomIn = (box: Box) => fitsInto(slide.bullets, box, SMALLEST_BELOW_TITLE)

  if (slide.layout === 'title' && hasRoomIn(COVER.body)) {
    return { shapes: numbered(cover(slide, theme)), ownLook: true }
  }
  if (slide.layout === 'section' && hasRoomIn(SECTION.body)) {
    return { shapes: numbered([...section(slide, theme, sizes), ...foot(deck, index + 1)]), ownLook: true }
  }
  const texts = [title(slide, CONTENT.title, sizes), body(slide, CONTENT.body, listLook(slide, theme))]
  return { shapes: numbered([...texts, ...foot(deck, index + 1)]), ownLook: false }
}

const cover = (slide: DeckSlide, theme: Theme): Unnumbered[] => [
  title(slide, COVER.title, LARGE_TITLE_SIZES),
  body(slide, COVER.body),
  { name: 'Rule', box: COVER.rule, fill: theme.accent },
  { name: 'Stripe', box: COVER.stripe, fill: theme.accent2 },
  { name: 'Panel', box: COVER.panel, fill: theme.accent },
]

/** On the accent the colour of titles is hard to read in every theme; that of the background is not. */
const section = (slide: DeckSlide, theme: Theme, sizes: number[]): Unnumbered[] => [
  { name: 'Band', box: SECTION.band, fill: theme.accent },
  { name: 'Stripe', box: SECTION.stripe, fill: theme.accent2 },
  { ...title(slide, SECTION.title, sizes, theme.bg), anchor: 'ctr' },
  body(slide, SECTION.body),
]

function title({ title }: DeckSlide, box: Box, sizes: number[], color?: string): Unnumbered {
  const look = { size: fittingSize([title], box, sizes), bold: true, color }
  return { name: 'Title', placeholder: 'title', box, anchor: 'b', paragraphs: [textParagraph(title, look)] }
}

/** Without a look for bullets they stand as plain lines, as under the title of a cover. */
function body({ bullets }: DeckSlide, box: Box, look?: TextLook): Unnumbered {
  const size = bulletSize(bullets, box)
  const paragraphs = bullets.map((text) => textParagraph(text, { size, gap: BULLET_GAP, ...look }))
  return { name: 'Body', placeholder: 'body', box, paragraphs }
}

function listLook({ bullets }: DeckSlide, theme: Theme): TextLook {
  const size = bulletSize(bullets, CONTENT.body)
  const gap = GAPS.find((gap) => fitsInto(bullets, CONTENT.body, size, gap))
  return { bullet: true, bulletColor: theme.accent, gap }
}

function bulletSize(bullets: string[], box: Box): number {
  const longest = Math.max(0, ...bullets.map(({ length }) => length))
  const steps = Number(longest > LONG_BULLET) + Number(longest > VERY_LONG_BULLET)
  return fittingSize(bullets, box, BULLET_SIZES.slice(steps))
}

function foot(deck: DeckContent, number?: number): Unnumbered[] {
  const look = { size: FOOT_SIZE, color: THEMES[deck.theme].body }
  const width = COLUMN.width - NUMBER_WIDTH
  return [
    {
      name: 'Footer',
      placeholder: 'footer',
      box: { ...FOOT, x: MARGIN, width },
      paragraphs: [textParagraph(deck.title, look)],
    },
    {
      name: 'Slide number',
      placeholder: 'number',
      box: { ...FOOT, x: MARGIN + width, width: NUMBER_WIDTH },
      paragraphs: [slideNumber(number, look)],
    },
  ]
}
