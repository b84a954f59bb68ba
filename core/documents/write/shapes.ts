/** What stands on slides. Lengths are EMU, 914,400 to the inch; sizes of text are points. */
import { type MarkedPiece, markedPieces, OWN_MARK, withoutQuoteMarks } from '../../../common/marked-text.ts'
import { formulaPieces } from '../../../common/written/formula-signs.ts'
import { readsFromRight } from '../direction.ts'
import { lettersIn } from './letters.ts'
import { esc, linkTo } from './package.ts'
import { formulasApart, PLACE } from './word-formula.ts'

export interface Box {
  x: number
  y: number
  width: number
  height: number
}

export interface TextLook {
  size?: number
  bold?: boolean
  /** Six hexadecimal digits. */
  color?: string
  bullet?: boolean
  bulletColor?: string
  /** The text begins with its number or a box, which stands in place of the bullet. */
  hasOwnMark?: boolean
  isRtl?: boolean
  /** Of a point within a point: from 1. */
  level?: number
  side?: 'center' | 'right'
  /** The room above the paragraph, in sizes of its text. A bullet has `BULLET_GAP` by itself. */
  gap?: number
}

export interface Shape {
  /** From 2, and once on a slide. */
  id: number
  name: string
  /** The role for outlines and screen readers; a shape without one is mere decoration. */
  placeholder?: keyof typeof PLACEHOLDERS
  box: Box
  fill?: string
  /** Where in its box the text stands. */
  anchor?: 't' | 'ctr' | 'b'
  /** Made by `textParagraph`. */
  paragraphs?: string[]
  /** The whole shape, where it is no box of text. */
  xml?: string
}

export const EMU_PER_POINT = 12_700
/** Points that a box keeps free at both ends together, across and down. */
const INSETS = { across: 14.4, down: 7.2 }
/** In sizes of the text: an average letter with some to spare, a line, the room above a bullet, its indent, that of "10." */
const LETTER = 0.52
const LINE = 1.22
export const BULLET_GAP = 0.5
const BULLET_INDENT = 1
const NUMBER_INDENT = 1.5
/** Any id of this form will do. */
const NUMBER_FIELD = '{7B3E5C10-4D2A-4F68-9A51-0C6D8E2F1B34}'

export const solidFill = (rgb: string) => `<a:solidFill><a:srgbClr val="${rgb}"/></a:solidFill>`

/** The shapes of a slide, a layout, a master or a page of notes. */
export const shapeTree = (shapes: Shape[] = []) => shapeGroup(shapes.map(shapeXml).join(''))

/** A shape tree around shapes that are written already. */
export const shapeGroup = (shapes: string) =>
  '<p:spTree><p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr><a:xfrm>' +
  '<a:off x="0" y="0"/><a:ext cx="0" cy="0"/><a:chOff x="0" y="0"/><a:chExt cx="0" cy="0"/></a:xfrm></p:grpSpPr>' +
  `${shapes}</p:spTree>`

const PLACEHOLDERS = {
  title: '<p:ph type="title"/>',
  body: '<p:ph type="body" idx="1"/>',
  /** The slide's picture, on a page of notes. */
  slide: '<p:ph type="sldImg" idx="2"/>',
  footer: '<p:ph type="ftr" sz="quarter" idx="3"/>',
  number: '<p:ph type="sldNum" sz="quarter" idx="4"/>',
}

function shapeXml({ id, name, placeholder, box, fill, anchor = 't', paragraphs, xml }: Shape): string {
  if (xml) return xml
  const text =
    paragraphs &&
    `<p:txBody><a:bodyPr wrap="square" anchor="${anchor}"><a:normAutofit/></a:bodyPr><a:lstStyle/>${paragraphs.join('') || '<a:p/>'}</p:txBody>`
  return (
    `<p:sp><p:nvSpPr><p:cNvPr id="${id}" name="${esc(name)}"/><p:cNvSpPr><a:spLocks noGrp="1"/></p:cNvSpPr>` +
    `<p:nvPr>${placeholder ? PLACEHOLDERS[placeholder] : ''}</p:nvPr></p:nvSpPr><p:spPr>` +
    `<a:xfrm><a:off x="${box.x}" y="${box.y}"/><a:ext cx="${box.width}" cy="${box.height}"/></a:xfrm>` +
    `<a:prstGeom prst="rect"><a:avLst/></a:prstGeom>${fill ? solidFill(fill) : ''}<a:ln><a:noFill/></a:ln></p:spPr>${text ?? ''}</p:sp>`
  )
}

const SIDES = { center: 'ctr', right: 'r' }

/** One paragraph of a shape. Line breaks in the text stay line breaks, and two blanks before a point are a level. */
export function textParagraph(indented: string, look: TextLook = {}): string {
  const given = indented.trimStart()
  const level = look.bullet ? (indented.length - given.length) / 2 : 0
  const hasOwnMark = look.bullet && OWN_MARK.test(given)
  const words = look.bullet ? withoutQuoteMarks(given) : given
  const text = hasOwnMark ? words.replace(OWN_MARK, '$1\t') : words
  const runs = slidePieces(text).map((piece) => {
    const letters = lettering(look, piece)
    const lines = piece.text.split(/\r\n?|\n/).map((line) => `<a:r>${letters}<a:t>${esc(line)}</a:t></a:r>`)
    return lines.join(`<a:br>${letters}</a:br>`)
  })
  return `<a:p>${paragraphSettings('pPr', { ...look, level, hasOwnMark, isRtl: readsFromRight(text) })}${runs.join('')}</a:p>`
}

/** Formulas stand there in letters: a slide has none of its own in most programs. */
function slidePieces(text: string): MarkedPiece[] {
  const { text: words, formulas } = formulasApart(text, formulaPieces)
  return markedPieces(words).flatMap((piece) =>
    piece.text
      .split(PLACE)
      .flatMap((text, i) => [...(i ? formulas.shift()! : []), { text }])
      .map((part) => ({ ...piece, ...part })),
  )
}

/** A paragraph that follows the slide when it is moved. A master has no number. */
export const slideNumber = (number: number | undefined, look: TextLook) =>
  `<a:p><a:pPr algn="r"/><a:fld id="${NUMBER_FIELD}" type="slidenum">${lettering(look)}<a:t>${number ?? '‹#›'}</a:t></a:fld></a:p>`

/** In parts of a thousand of a letter's height. */
const LETTER_HEIGHTS = { sup: 30_000, sub: -25_000 }

/** How letters are marked on a slide. */
export const attributesFor = ({ isBold, isItalic, isStruck, script }: Partial<MarkedPiece>) => ({
  ...(isBold && { b: 1 }),
  ...(isItalic && { i: 1 }),
  ...(isStruck && { strike: 'sngStrike' }),
  ...(script && { baseline: LETTER_HEIGHTS[script] }),
})

/** Letters name the theme's font, or LibreOffice sets a footer in one of its own. */
function lettering({ size, bold, color }: TextLook, piece: Partial<MarkedPiece> = {}): string {
  const { isBold, address } = piece
  const attributes = {
    ...(size && { sz: size * 100 }),
    ...attributesFor({ ...piece, isBold: bold || isBold }),
  }
  const looks = Object.entries(attributes).map(([name, value]) => ` ${name}="${value}"`)
  const link = address ? linkTo(address) : ''
  return `<a:rPr${looks.join('')}>${color ? solidFill(color) : ''}<a:latin typeface="+mn-lt"/>${link}</a:rPr>`
}

/** For one paragraph or, as `lvl1pPr` with the look of the letters inside, for a level of a master's style. */
export function paragraphSettings(element: 'pPr' | `lvl${number}pPr`, look: TextLook, inside = ''): string {
  const {
    size = 18,
    bullet,
    bulletColor,
    isRtl,
    hasOwnMark,
    side,
    level = 0,
    gap = bullet ? BULLET_GAP : 0,
  } = look
  const indent = bullet ? size * (hasOwnMark ? NUMBER_INDENT : BULLET_INDENT) * EMU_PER_POINT : 0
  const content = [
    `<a:spcBef><a:spcPts val="${Math.round(size * gap * 100)}"/></a:spcBef>`,
    bulletColor ? `<a:buClr><a:srgbClr val="${bulletColor}"/></a:buClr>` : '',
    bullet && !hasOwnMark ? '<a:buFont typeface="Arial"/><a:buChar char="•"/>' : '<a:buNone/>',
  ]
  const depth = level && element === 'pPr' ? `lvl="${level}" ` : ''
  return `<a:${element} marL="${indent * (level + 1)}" ${depth}indent="${-indent}" ${isRtl ? 'algn="r" rtl="1"' : `algn="${side ? SIDES[side] : 'l'}" rtl="0"`}>${content.join('')}${inside}</a:${element}>`
}

/** An estimate: PowerPoint shrinks a text by itself only once somebody types in it. */
export const fitsInto = (texts: string[], box: Box, size: number, gap = BULLET_GAP): boolean =>
  heightOf(texts, box.width, size, gap) <= box.height

/** What texts below each other need in a box of that width. */
export function heightOf(texts: string[], width: number, size: number, gap = BULLET_GAP): number {
  const letters = (width / EMU_PER_POINT - INSETS.across - size * BULLET_INDENT) / (size * LETTER)
  const lines = texts
    .flatMap((text) => text.split('\n'))
    .reduce((sum, line) => sum + Math.max(1, Math.ceil(lettersIn(line) / letters)), 0)
  return ((lines * LINE + (texts.length - 1) * gap) * size + INSETS.down) * EMU_PER_POINT
}

/** The first of these sizes, largest first, at which the texts fit into the box; else the last. */
export const fittingSize = (texts: string[], box: Box, sizes: number[]): number =>
  sizes.find((size) => fitsInto(texts, box, size)) ?? sizes[sizes.length - 1]
