/** The parts that every presentation has. Each function gives a part together with its relationships. */
import {
  NAMESPACES,
  officeType,
  type PackagePart,
  type Relationship,
  relationships,
  withLinks,
} from './package.ts'
import { paragraphSettings, type Shape, shapeTree, solidFill, type TextLook } from './shapes.ts'

export const PRESENTATION = 'ppt/presentation.xml'

/** Which colours of the theme are text and background; every master needs it. */
export const COLOR_MAP =
  '<p:clrMap bg1="lt1" tx1="dk1" bg2="lt2" tx2="dk2" accent1="accent1" accent2="accent2" accent3="accent3" ' +
  'accent4="accent4" accent5="accent5" accent6="accent6" hlink="hlink" folHlink="folHlink"/>'

export const MASTERS_COLORS = '<p:clrMapOvr><a:masterClrMapping/></p:clrMapOvr>'
const FIRST_SLIDE_ID = 256
/** Of points within points. */
const LEVELS = 5
const MASTER_ID = 2 ** 31

/** A root element of PresentationML. */
export const presentationXml = (element: string, content: string, attributes = '') =>
  `<p:${element} xmlns:a="${NAMESPACES.drawing}" xmlns:r="${NAMESPACES.relationships}" xmlns:p="${NAMESPACES.presentation}"${attributes}>${content}</p:${element}>`

/** `type` ends the content type, such as "notesSlide". */
export const presentationPart = (
  name: string,
  type: string,
  content: string,
  others: Relationship[],
): PackagePart[] => {
  const { xml, refersTo } = withLinks(content, others)
  return [{ name, type: officeType(`presentationml.${type}`), xml }, relationships(name, refersTo)]
}

export function slideList(
  count: number,
  { width, height, notes }: { width: number; height: number; notes?: boolean },
): PackagePart[] {
  const slides = Array.from({ length: count }, (_, i): Relationship => ['slide', `slides/slide${i + 1}.xml`])
  const content = [
    `<p:sldMasterIdLst><p:sldMasterId id="${MASTER_ID}" r:id="rId1"/></p:sldMasterIdLst>`,
    notes ? `<p:notesMasterIdLst><p:notesMasterId r:id="rId${count + 2}"/></p:notesMasterIdLst>` : '',
    `<p:sldIdLst>${slides.map((_, i) => `<p:sldId id="${FIRST_SLIDE_ID + i}" r:id="rId${i + 2}"/>`).join('')}</p:sldIdLst>`,
    `<p:sldSz cx="${width}" cy="${height}"/><p:notesSz cx="6858000" cy="9144000"/>`,
  ]
  const refersTo: Relationship[] = [['slideMaster', 'slideMasters/slideMaster1.xml'], ...slides]
  if (notes) refersTo.push(['notesMaster', 'notesMasters/notesMaster1.xml'])
  const xml = presentationXml('presentation', content.join(''))
  return presentationPart(PRESENTATION, 'presentation.main', xml, refersTo)
}

/**
 * The master and its one layout, "Title and Content". Their placeholders are what a slide gets that
 * somebody adds later; other shapes of the master show on every slide.
 */
export function masterAndLayout(shapes: Shape[], look: MasterLook): PackagePart[] {
  const master = [
    `<p:cSld>${background(look.background)}${shapeTree(shapes)}</p:cSld>${COLOR_MAP}`,
    `<p:sldLayoutIdLst><p:sldLayoutId id="${MASTER_ID + 1}" r:id="rId1"/></p:sldLayoutIdLst><p:txStyles>`,
    textStyle('titleStyle', look.title, { size: 32, bold: true }),
    textStyle('bodyStyle', look.body, { size: look.bodySize ?? 20, bullet: true, bulletColor: look.bullet }),
    textStyle('otherStyle', look.body, { size: 18 }),
    '</p:txStyles>',
  ]
  const placeholders = shapeTree(shapes.filter(({ placeholder }) => placeholder))
  const layout = `<p:cSld name="Title and Content">${placeholders}</p:cSld>${MASTERS_COLORS}`
  return [
    ...presentationPart(
      'ppt/slideMasters/slideMaster1.xml',
      'slideMaster',
      presentationXml('sldMaster', master.join('')),
      [LAYOUT, ['theme', '../theme/theme1.xml']],
    ),
    ...presentationPart(
      'ppt/slideLayouts/slideLayout1.xml',
      'slideLayout',
      presentationXml('sldLayout', layout, ' type="tx"'),
      [['slideMaster', '../slideMasters/slideMaster1.xml']],
    ),
  ]
}

/** Each colour is six hexadecimal digits. */
interface MasterLook {
  background: string
  title: string
  body: string
  bullet?: string
  /** Of the text on a slide that somebody adds later, in points. */
  bodySize?: number
}

const LAYOUT: Relationship = ['slideLayout', '../slideLayouts/slideLayout1.xml']

/** The slide of that number, from 1. With `ownLook` it shows none of the master's shapes. */
export function slideParts(
  number: number,
  shapes: Shape[],
  { refersTo = [], ownLook = false }: { refersTo?: Relationship[]; ownLook?: boolean } = {},
): PackagePart[] {
  const content = `<p:cSld>${shapeTree(shapes)}</p:cSld>${MASTERS_COLORS}`
  const xml = presentationXml('sld', content, ownLook ? ' showMasterSp="0"' : '')
  return presentationPart(`ppt/slides/slide${number}.xml`, 'slide', xml, [LAYOUT, ...refersTo])
}

const background = (rgb: string) => `<p:bg><p:bgPr>${solidFill(rgb)}<a:effectLst/></p:bgPr></p:bg>`

function textStyle(name: string, rgb: string, look: TextLook & { size: number }): string {
  const letters = `<a:defRPr sz="${look.size * 100}"${look.bold ? ' b="1"' : ''}>${solidFill(rgb)}<a:latin typeface="+mn-lt"/></a:defRPr>`
  const levels = Array.from({ length: LEVELS }, (_, level) =>
    paragraphSettings(`lvl${level + 1}pPr`, { ...look, level }, letters),
  )
  return `<p:${name}>${levels.join('')}</p:${name}>`
}
