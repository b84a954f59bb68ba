/** How letters look in a Word document or on a slide that somebody else made, and how they are made bold and the like. */
import type { MarkedPiece } from '../../../common/marked-text.ts'
import { attributesFor } from '../write/shapes.ts'
import { childrenOf, type Element, elementAt, elementsIn, replaced, withAttribute } from './markup.ts'

/** How Word marks a piece, in the order in which the settings of letters stand. */
const LOOKS: [is: (piece: MarkedPiece) => unknown, setting: string][] = [
  [({ isBold }) => isBold, '<w:b/>'],
  [({ isItalic }) => isItalic, '<w:i/>'],
  [({ isStruck }) => isStruck, '<w:strike/>'],
  [({ address }) => address, '<w:u w:val="single"/>'],
  [({ script }) => script === 'sup', '<w:vertAlign w:val="superscript"/>'],
  [({ script }) => script === 'sub', '<w:vertAlign w:val="subscript"/>'],
]

export const settingsFor = (piece: MarkedPiece): string[] =>
  LOOKS.flatMap(([is, setting]) => (is(piece) ? setting : []))

export const withSettings = (look: string, settings: string[]): string =>
  settings.length ? settings.reduce(withSetting, look || '<w:rPr></w:rPr>') : look

/** On a slide the looks of letters are attributes. */
export function slideLook(look: string, piece: MarkedPiece): string {
  const marks = Object.entries(attributesFor(piece))
  const withMark = (xml: string, [name, value]: (typeof marks)[number]) =>
    withAttribute(xml, elementAt(xml, 0), name, value)
  return marks.length ? marks.reduce(withMark, look || '<a:rPr/>') : look
}

/** Their names in the order that Word wants. Those of newer versions follow. */
const SETTINGS =
  'rStyle rFonts b bCs i iCs caps smallCaps strike dstrike outline shadow emboss imprint noProof snapToGrid vanish webHidden color spacing w kern position sz szCs highlight u effect bdr shd fitText vertAlign rtl cs em lang'
    .split(' ')
    .map((name) => `w:${name}`)

function rankOf({ prefix, name }: Element): number {
  const rank = SETTINGS.indexOf(prefix + name)
  return rank < 0 ? SETTINGS.length : rank
}

/** The XML with `by` wherever letters have a setting of the same kind as `setting`, or may have one. */
function changeSettings(xml: string, setting: string, by: string): string {
  const rank = rankOf(elementAt(setting, 0))
  const all = [...elementsIn(xml, { inner: 0, innerEnd: xml.length }, 'rPr')]
  return all.reduceRight((changed, look) => {
    if (look.prefix !== 'w:') return changed
    const settings = [...childrenOf(xml, look)]
    const textOf = (isMeant: (other: number) => boolean) =>
      settings.map((one) => (isMeant(rankOf(one)) ? xml.slice(one.start, one.end) : '')).join('')
    const content = textOf((other) => other < rank) + by + textOf((other) => other > rank)
    return replaced(changed, look.start, look.end, `<w:rPr>${content}</w:rPr>`)
  }, xml)
}

export const withoutSetting = (xml: string, setting: string): string => changeSettings(xml, setting, '')
const withSetting = (xml: string, setting: string): string => changeSettings(xml, setting, setting)

export const inBold = (xml: string): string => withSetting(xml, '<w:b/>')
