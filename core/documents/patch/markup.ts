/**
 * Changes one spot of an XML file and leaves every other character as it is. An element is a place in the text of
 * the file, and holds only until that text changes.
 */
import { unreadable } from '../zip.ts'

export interface Element extends Span {
  /** Without its prefix, which every writer chooses for itself. */
  name: string
  /** With its colon, or empty. */
  prefix: string
  start: number
  end: number
}

/** What lies between two tags; an empty element has nothing there, at its end. */
interface Span {
  inner: number
  innerEnd: number
}

/** The attributes of a tag: one may hold a ">". */
const REST = `[^>"']*(?:(?:"[^"]*"|'[^']*')[^>"']*)*`
const TAG = new RegExp(`<([^\\s:/>"']+:)?([^\\s:/>"']+)${REST}>`, 'y')
/** What is no element, by its beginning and its end. */
const ASIDE = [
  ['<!--', '-->'],
  ['<![CDATA[', ']]>'],
  ['<?', '?>'],
  ['<!', '>'],
]
const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }
const LAST_CHARACTER = 0x10ffff

export function markupOf(part: Buffer): string {
  const xml = part.toString()
  // In any other encoding the rest of the file would come back damaged.
  if (!part.equals(Buffer.from(xml))) throw unreadable()
  return xml
}

export const decoded = (xml: string): string =>
  xml.replace(/&(?:#x([\da-f]+)|#(\d+)|(\w+));/gi, (all, hex, digits, name) => {
    if (name) return ENTITIES[name] ?? all
    const code = hex ? parseInt(hex, 16) : Number(digits)
    return code <= LAST_CHARACTER ? String.fromCodePoint(code) : all
  })

export const replaced = (xml: string, start: number, end: number, by: string): string =>
  xml.slice(0, start) + by + xml.slice(end)

/** The elements directly inside another, or inside the whole file. */
export function* childrenOf(
  xml: string,
  { inner, innerEnd }: Span = { inner: 0, innerEnd: xml.length },
): Generator<Element> {
  for (let at = xml.indexOf('<', inner); at >= 0 && at < innerEnd; at = xml.indexOf('<', at)) {
    const aside = ASIDE.find(([beginning]) => xml.startsWith(beginning, at))
    if (aside) {
      const end = xml.indexOf(aside[1], at)
      if (end < 0) throw unreadable()
      at = end + aside[1].length
    } else {
      const element = elementAt(xml, at)
      yield element
      at = element.end
    }
  }
}

export function elementAt(xml: string, start: number): Element {
  TAG.lastIndex = start
  const [tag, prefix = '', name] = TAG.exec(xml) ?? []
  if (!tag) throw unreadable()
  const inner = start + tag.length
  if (tag.endsWith('/>')) return { name, prefix, start, end: inner, inner, innerEnd: inner }
  const closing = closingTag(xml, prefix + name, inner)
  return { name, prefix, start, end: closing.end, inner, innerEnd: closing.start }
}

const tagsByName = new Map<string, RegExp>()

/** Of the element whose content begins at `from`. Others of the same name may lie inside it. */
function closingTag(xml: string, name: string, from: number): { start: number; end: number } {
  const tags = tagsByName.get(name) ?? new RegExp(`</?${name}(?=[\\s/>])${REST}>`, 'g')
  tagsByName.set(name, tags)
  tags.lastIndex = from
  let depth = 1
  for (let match = tags.exec(xml); match; match = tags.exec(xml)) {
    if (match[0].startsWith('</')) depth--
    else if (!match[0].endsWith('/>')) depth++
    if (!depth) return { start: match.index, end: tags.lastIndex }
  }
  throw unreadable()
}

const CDATA = /<!\[CDATA\[(.*?)\]\]>/gs

/** What an element says that holds no others. */
export const wordingOf = (xml: string, { inner, innerEnd }: Span): string =>
  decoded(
    xml
      .slice(inner, innerEnd)
      .replace(CDATA, (_, text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')),
  )

/** The first element with that name directly inside another. */
export function childOf(xml: string, parent: Span | undefined, name: string): Element | undefined {
  if (parent) for (const element of childrenOf(xml, parent)) if (element.name === name) return element
}

/** The root, or what lies at the end of this path of names below it. */
export function elementOf(xml: string, ...path: string[]): Element | undefined {
  let element = childrenOf(xml).next().value as Element | undefined
  for (const name of path) element = childOf(xml, element, name)
  return element
}

/** The elements of that name at any depth inside another, without those inside of each other. */
export function* elementsIn(xml: string, parent: Span | undefined, name: string): Generator<Element> {
  if (!parent) return
  for (const element of childrenOf(xml, parent)) {
    if (element.name === name) yield element
    else yield* elementsIn(xml, element, name)
  }
}

/** `name` with its prefix, if it has one. */
export function attribute(xml: string, element: Element, name: string): string | undefined {
  const place = attributePlace(xml, element, name)
  return place && decoded(xml.slice(place.start, place.end))
}

/** The file with another value of that attribute, which may be new. Without a value the attribute is taken out. */
export function withAttribute(xml: string, element: Element, name: string, value?: string | number): string {
  const place = attributePlace(xml, element, name)
  if (value === undefined) return place ? replaced(xml, place.from, place.end + 1, '') : xml
  const text = String(value).replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('"', '&quot;')
  if (place) return replaced(xml, place.from, place.end + 1, ` ${name}="${text}"`)
  const at = element.start + 1 + element.prefix.length + element.name.length
  return replaced(xml, at, at, ` ${name}="${text}"`)
}

const ATTRIBUTE = /\s([^\s=]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g

/** `from` lies before the blank in front of its name, `start` and `end` around its value. */
function attributePlace(xml: string, { start, inner }: Element, wanted: string) {
  for (const { 0: all, 1: name, 2: double, 3: single, index } of xml
    .slice(start, inner)
    .matchAll(ATTRIBUTE)) {
    if (name !== wanted) continue
    const end = start + index + all.length - 1
    return { from: start + index, start: end - (double ?? single).length, end }
  }
}

/** The file with more inside an element, at a place between its children; an empty element is opened for it. */
export function withInside(xml: string, parent: Element, at: number, content: string): string {
  if (parent.inner < parent.end) return replaced(xml, at, at, content)
  const closing = `</${parent.prefix}${parent.name}>`
  return replaced(xml, xml.lastIndexOf('/', parent.end), parent.end, `>${content}${closing}`)
}
