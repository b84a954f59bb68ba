/** Adds slides to a presentation that somebody else made, and takes some out. */
import type { Op } from '../edits/operations.ts'
import { newBullets, newSlideTitle, placeOfSlide, tellNewSlide, tellSlideGone } from '../edits/slide-edits.ts'
import { refuse } from '../model.ts'
import { slideLines, slideParts, TITLES } from '../paragraphs.ts'
import { mainPart } from '../references.ts'
import { officeType, XML_HEAD } from '../write/package.ts'
import { MASTERS_COLORS, presentationXml } from '../write/presentation.ts'
import { shapeGroup } from '../write/shapes.ts'
import { isCaption } from './caption.ts'
import { attribute, type Element, elementOf, elementsIn, replaced } from './markup.ts'
import type { OfficePackage } from './package.ts'
import { modelAmong, OTHER_LAYOUTS, putSlideLike, slideParagraph } from './slide-like.ts'
import { BODIES, newTableApart, putTable } from './slide-tables.ts'
import { findSlide } from './slides.ts'

/** After the nearest one that has a title and a text. Where none has both, a layout shows how they look. */
export function addSlide(file: OfficePackage, op: Op) {
  const title = newSlideTitle({ title: op.title ?? 'New slide' })
  // A table among the points is split off here and drawn last. Blank points go first, so they
  // neither make a paragraph nor count towards the room that is kept above the table.
  const { texts: bullets, table } = newTableApart(newBullets(op).filter(Boolean))
  if (op.notes) refuse('a new slide of this file cannot have notes: leave them out.')
  const main = mainPart(file.parts, 'ppt/presentation.xml')
  const slides = slideParts(file.parts)
  const titles = slides.map((part) => slideLines(file.parts.get(part))[0] ?? 'Slide')
  const at = placeOfSlide(op, title, titles)
  // Parts that are no slides count as 0, so the highest number is found without a separate filter.
  // Gaps stay open: with slide1 and slide3 the new part is slide4, which cannot collide with an
  // existing one.
  const numbers = [...file.parts.keys()].map((name) =>
    Number(/^ppt\/slides\/slide(\d+)\.xml$/.exec(name)?.[1] ?? 0),
  )
  const part = `ppt/slides/slide${Math.max(...numbers) + 1}.xml`
  // Of two neighbours the one above comes first.
  const distance = (slide: string) => Math.abs(slides.indexOf(slide) + 0.6 - at)
  // For a slide that goes in at 2, index 1 is 0.4 away, index 2 is 0.6, index 0 is 1.4 and index 3
  // is 1.6.
  const near = slides.toSorted((a, b) => distance(a) - distance(b))
  const model = modelAmong(file, near)
  if (model) putSlideLike(file, part, model, [title, ...bullets])
  else putPlainSlide(file, part, [[title], bullets], layoutFor(file, main, near))
  file.addType(part, officeType('presentationml.slide'))
  // This has to follow the writing of the slide, because it reads that part again and looks up its
  // layout for the room. With no points left, it also takes out the empty place for the text.
  if (table) putTable(file, part, table, bullets.length)
  listSlide(file, main, file.refer(main, 'slide', part), at)
  return tellNewSlide(titles, at, title)
}

interface Layout {
  layout: string
  /** The attributes of the placeholders for the title and the text. */
  places: string[]
}

/**
 * Builds a slide from nothing but placeholders that point to the layout. `texts` and `places` run
 * in parallel: title first, then the points. A list without texts gets no shape at all.
 */
function putPlainSlide(
  file: OfficePackage,
  part: string,
  texts: string[][],
  { layout, places }: Layout,
): void {
  const shapes = texts.map((own, i) => (own.length ? placeholderShape(i + 2, places[i], own) : ''))
  const content = `<p:cSld>${shapeGroup(shapes.join(''))}</p:cSld>${MASTERS_COLORS}`
  file.put(part, XML_HEAD + presentationXml('sld', content))
  file.refer(part, 'slideLayout', layout)
}

/** That of the nearest slide which has a place for a title and, if there is one, a single text below it. */
function layoutFor(file: OfficePackage, main: string, near: string[]): Layout {
  const masters = file.targets(main, 'slideMaster')
  // Layouts of the nearest slides come before those that only a master names, and the Set keeps
  // the first mention of each, so this order also decides between equals below.
  const layouts = [...near, ...masters].flatMap((part) => file.targets(part, 'slideLayout'))
  const fitting = [...new Set(layouts)].flatMap((layout) => {
    const xml = file.xml(layout)
    const root = elementOf(xml)!
    if (OTHER_LAYOUTS.includes(attribute(xml, root, 'type') ?? '')) return []
    const shapes = [...elementsIn(xml, root, 'sp')]
    const captions = shapes.filter((shape) => isCaption(file, xml, shape, layout))
    // A place counts as a caption when its tag begins inside a shape that was found to be one.
    const isFull = ({ start }: Element) => !captions.some((one) => start > one.start && start < one.end)
    const places = [...elementsIn(xml, root, 'ph')]
    // A placeholder without a type is an `obj` by the format's default.
    const typeOf = (place: Element) => attribute(xml, place, 'type') ?? 'obj'
    const title = places.find((place) => TITLES.includes(typeOf(place)))
    const all = places.filter((place) => BODIES.includes(typeOf(place)))
    const body = all.find(isFull)
    if (!title || !all.length) return []
    return {
      layout,
      // One that has nothing but captions is better than none.
      bodies: body ? all.length : Number.POSITIVE_INFINITY,
      places: [title, body ?? all[0]].map((place) => attributesOf(xml, place)),
    }
  })
  // The fewest places for text win, since each further one would stay unfilled. The sort is
  // stable, so among equals the layout of the nearest slide is taken.
  const [best] = fitting.sort((a, b) => a.bodies - b.bodies)
  return (
    best ??
    refuse('this presentation has no layout with a title and a text: add the slide in an Office program.')
  )
}

/**
 * Keeps the leading space, so that the result fits straight after a tag name: `<p:ph type="body"
 * idx="1"/>` gives ` type="body" idx="1"`.
 */
const attributesOf = (xml: string, { start, inner, prefix, name }: Element) =>
  xml.slice(start + 1 + prefix.length + name.length, inner).replace(/\/?>$/, '')

/**
 * The empty `spPr` leaves position and size to the layout's placeholder, which is matched through
 * the copied attributes.
 */
const placeholderShape = (id: number, place: string, texts: string[]) =>
  `<p:sp><p:nvSpPr><p:cNvPr id="${id}" name="Placeholder ${id - 1}"/><p:cNvSpPr><a:spLocks noGrp="1"/></p:cNvSpPr>` +
  `<p:nvPr><p:ph${place}/></p:nvPr></p:nvSpPr><p:spPr/><p:txBody><a:bodyPr/><a:lstStyle/>` +
  `${texts.map(slideParagraph).join('')}</p:txBody></p:sp>`

/** Enters a slide into the list of those that are shown, like the other entries. */
function listSlide(file: OfficePackage, main: string, reference: string, at: number): void {
  const xml = file.xml(main)
  const entries = [...elementsIn(xml, elementOf(xml, 'sldIdLst'), 'sldId')]
  const last =
    entries.at(-1) ?? refuse('this presentation lists no slides: add the slide in an Office program.')
  // Ids must be unique in the list, so the new one is one above the highest: 256 and 259 give 260.
  const number = Math.max(...entries.map((entry) => Number(attribute(xml, entry, 'id')))) + 1
  // The space before `id` keeps this from touching `r:id`, which the next step replaces by its
  // colon. Only the opening tag is copied, so it is then closed in itself and nothing inside the
  // old entry comes along.
  const entry = xml.slice(last.start, last.inner).replace(/(\sid=)["']\d+["']/, `$1"${number}"`)
  const own = entry.replace(/(:id=)["'][^"']*["']/, `$1"${reference}"`).replace(/\/?>$/, '/>')
  // Past the end there is no entry at that index, so the slide goes after the last one.
  const place = entries[at]?.start ?? last.end
  // Its section lists it as well, if the presentation has any.
  const beside = attribute(xml, entries[Math.max(0, at - 1)], 'id')
  // Only an entry whose sole attribute is `id` matches. Those of the main list also carry a
  // relationship id and are passed over. Without sections nothing matches and the text stays as it
  // is.
  const inSection = new RegExp(`<((?:\\w+:)?sldId) id="${beside}"\\s*/>`)
  const listed = (all: string, name: string) => {
    const own = `<${name} id="${number}"/>`
    return at ? all + own : own + all
  }
  // The insertion comes first because `place` was measured in the unchanged text; the section is
  // found by pattern, so it may have moved.
  file.put(main, replaced(xml, place, place, own).replace(inSection, listed))
}

export function removeSlide(file: OfficePackage, op: Op) {
  const main = mainPart(file.parts, 'ppt/presentation.xml')
  const { part, number, texts } = findSlide(file, op)
  if (slideParts(file.parts).length === 1) refuse('a presentation needs at least one slide.')
  // Looked up before anything changes, as both the list entries and the relationship are found by
  // this id.
  const reference = file.references(main).find(({ target }) => target === part)!.id
  file.put(main, withoutSlide(file.xml(main), reference))
  file.unrefer(main, reference)
  // Asked only after the presentation has let go of the slide: if the part is still there,
  // something else refers to it.
  if (file.has(part))
    refuse(`another slide links to slide ${number}: take that link away in an Office program first.`)
  return tellSlideGone(number - 1, texts[0] ?? 'Slide')
}

/** Besides the list of all slides, sections and shorter shows may name it. */
function withoutSlide(xml: string, reference: string): string {
  const root = elementOf(xml)
  const entries = ['sldId', 'sld'].flatMap((name) => [...elementsIn(xml, root, name)])
  const tagOf = ({ start, inner }: Element) => xml.slice(start, inner)
  // The colon and the closing quote make the match exact: `rId1` does not hit `rId10`, nor a plain
  // `id`.
  const isNamed = (entry: Element) => tagOf(entry).includes(`:id="${reference}"`)
  // Entries named `sldId` stand before those named `sld`, so this finds the one in the main list,
  // whose number the sections repeat. Shorter shows use the relationship id instead, which
  // `isNamed` covers.
  const own = entries.find(isNamed)!
  const number = attribute(xml, own, 'id')
  // Cut from the back to the front, so that the offsets of the entries still to go remain right.
  return entries
    .filter((entry) => isNamed(entry) || (entry.name === 'sldId' && attribute(xml, entry, 'id') === number))
    .sort((a, b) => b.start - a.start)
    .reduce((changed, { start, end }) => replaced(changed, start, end, ''), xml)
}
