/** What all Office files have in common: a ZIP archive of XML parts, their types and their relationships. */
import type { DocumentKind } from '../../../common/documents.ts'
import { makeZip } from '../../system/zip-writer.ts'

const OOXML = 'http://schemas.openxmlformats.org'
const OFFICE = 'application/vnd.openxmlformats-officedocument'

export const MIME: Record<DocumentKind, string> = {
  docx: `${OFFICE}.wordprocessingml.document`,
  xlsx: `${OFFICE}.spreadsheetml.sheet`,
  pptx: `${OFFICE}.presentationml.presentation`,
}

export const NAMESPACES = {
  spreadsheet: `${OOXML}/spreadsheetml/2006/main`,
  word: `${OOXML}/wordprocessingml/2006/main`,
  presentation: `${OOXML}/presentationml/2006/main`,
  drawing: `${OOXML}/drawingml/2006/main`,
  picture: `${OOXML}/drawingml/2006/picture`,
  wordDrawing: `${OOXML}/drawingml/2006/wordprocessingDrawing`,
  table: `${OOXML}/drawingml/2006/table`,
  math: `${OOXML}/officeDocument/2006/math`,
  relationships: `${OOXML}/officeDocument/2006/relationships`,
}

/** The colours of the studio's files, chosen to print well. */
export const INK = { heading: '1F497D', accent: '4F81BD', text: '262626', tint: 'DCE6F1' }

/** One file of the archive. */
export interface PackagePart {
  name: string
  /** The root element. */
  xml: string
  /** The content type; a list of relationships has none. */
  type?: string
}

export interface PicturePart {
  name: string
  type: string
  data: Uint8Array
}

/** `type` is the last word of the standard type, such as "styles". Without an id they count "rId1", "rId2" … */
export type Relationship = [type: string, target: string, id?: string]

export const XML_HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'
const ENTITIES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&apos;',
}
/** One such character, as text copied from a PDF often holds, makes a file that no program opens. */
const FORBIDDEN = /[\0-\x08\x0b\x0c\x0e-\x1f\ufffe\uffff\p{Surrogate}]/gu

/** Without the characters that XML forbids. */
export const legalText = (text: string) => text.replace(FORBIDDEN, '')

/** A text as it may stand in an element or an attribute. */
export const esc = (text = '') => legalText(text).replace(/[&<>"']/g, (sign) => ENTITIES[sign])

/** The content type of a part, from its end: "spreadsheetml.styles". */
export const officeType = (name: string) => `${OFFICE}.${name}+xml`

/** A link within a text. `withLinks` enters it into what its part refers to. */
export const linkTo = (address: string) => `<a:hlinkClick address="${esc(address)}"/>`
const LINK = /(?<=<a:hlinkClick )address="([^"]*)"/g

export function withLinks(xml: string, refersTo: Relationship[]): { xml: string; refersTo: Relationship[] } {
  const all = [...refersTo]
  const linked = xml.replace(LINK, (_, address) => `r:id="rId${all.push(['hyperlink', address])}"`)
  return { xml: linked, refersTo: all }
}

/** What the part `from` refers to; the empty name stands for the package itself. */
export function relationships(from: string, list: Relationship[]): PackagePart {
  const entries = list.map(([type, target, id], i) => {
    const family =
      type === 'core-properties' ? `${OOXML}/package/2006/relationships/metadata` : NAMESPACES.relationships
    const outside = type === 'hyperlink' ? ' TargetMode="External"' : ''
    return `<Relationship Id="${id ?? `rId${i + 1}`}" Type="${family}/${type}" Target="${target}"${outside}/>`
  })
  return {
    name: from.replace(/[^/]*$/, '_rels/$&.rels'),
    xml: `<Relationships xmlns="${OOXML}/package/2006/relationships">${entries.join('')}</Relationships>`,
  }
}

export function coreProperties(title: string, creator?: string): PackagePart {
  const by = creator ? `<dc:creator>${esc(creator)}</dc:creator>` : ''
  return {
    name: 'docProps/core.xml',
    type: 'application/vnd.openxmlformats-package.core-properties+xml',
    xml: `<cp:coreProperties xmlns:cp="${OOXML}/package/2006/metadata/core-properties" xmlns:dc="http://purl.org/dc/elements/1.1/"><dc:title>${esc(title)}</dc:title>${by}</cp:coreProperties>`,
  }
}

/** The way into a package: its main part and its title. */
export function frontParts(main: string, title: string): PackagePart[] {
  const properties = coreProperties(title)
  const root = relationships('', [
    ['officeDocument', main],
    ['core-properties', properties.name],
  ])
  return [root, properties]
}

/** The file: the list of content types, then these parts in their order. */
export function packOffice(parts: (PackagePart | PicturePart)[]): Uint8Array {
  const entries = [contentTypes(parts), ...parts].map((part) => ({
    name: part.name,
    data: 'data' in part ? part.data : XML_HEAD + part.xml,
  }))
  return makeZip(entries)
}

function contentTypes(parts: Pick<PackagePart, 'name' | 'type'>[]): PackagePart {
  const overrides = parts.map(({ name, type }) =>
    type ? `<Override PartName="/${name}" ContentType="${type}"/>` : '',
  )
  return {
    name: '[Content_Types].xml',
    xml:
      `<Types xmlns="${OOXML}/package/2006/content-types">` +
      '<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>' +
      `<Default Extension="xml" ContentType="application/xml"/>${overrides.join('')}</Types>`,
  }
}
