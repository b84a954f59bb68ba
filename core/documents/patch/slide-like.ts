/** A new slide of a presentation that somebody else made, after the nearest one that has a title and a text. */
import { MARGINS, slideParts, TITLES } from '../paragraphs.ts'
import { isCaption } from './caption.ts'
import { placeholderType } from './lines.ts'
import { attribute, childOf, childrenOf, type Element, elementOf, replaced, withAttribute } from './markup.ts'
import type { OfficePackage } from './package.ts'
import { markedRuns, paragraphLike, paragraphText } from './paragraph.ts'

/** Layouts for a cover or a section show their text small, or beside something else. */
export const OTHER_LAYOUTS = ['title', 'secHead', 'vertTx', 'vertTitleAndTx']

interface Model {
  part: string
  layout: string
  xml: string
  title: Element
  body: Element
  /** Whether it has nothing else: beside a picture the text is narrow. */
  isPlain: boolean
  /** Some programs draw each slide out of text boxes, and its ground out of shapes. */
  isDrawn: boolean
}

/** `near` are the slides from the nearest on. */
export function modelAmong(file: OfficePackage, near: string[]): Model | undefined {
  const models = near.flatMap((part) => modelIn(file, part) ?? [])
  const usual = models.filter(({ isDrawn }) => !isDrawn)
  if (usual.length) return usual.find(({ isPlain }) => isPlain) ?? usual[0]
  const [cover] = slideParts(file.parts)
  return near.some((part) => hasTitle(file.xml(part))) ? undefined : models.find(({ part }) => part !== cover)
}

const shapesIn = (xml: string) =>
  [...childrenOf(xml, elementOf(xml, 'cSld', 'spTree'))].filter(({ name }) => !/GrpSpPr$/i.test(name))

const hasTitle = (xml: string) =>
  shapesIn(xml).some((shape) => TITLES.includes(placeholderType(xml, shape) ?? ''))

function modelIn(file: OfficePackage, part: string): Model | undefined {
  const xml = file.xml(part)
  const [layout] = file.targets(part, 'slideLayout')
  const kind = layout && attribute(file.xml(layout), elementOf(file.xml(layout))!, 'type')
  if (!layout || OTHER_LAYOUTS.includes(kind ?? '')) return
  const content = shapesIn(xml)
    .map((shape) => ({ shape, type: placeholderType(xml, shape) ?? '' }))
    .filter(
      ({ shape, type }) => !MARGINS.includes(type) && (shape.name !== 'sp' || linesOf(xml, shape).length),
    )
  const isPlain = content.length === 2
  const isDrawn = isPlain && content.every(({ shape, type }) => shape.name === 'sp' && !type)
  const [title, body] = isDrawn
    ? content.map(({ shape }) => shape)
    : [['title'], ['body', 'obj']].map(
        (types) =>
          content.find(
            ({ shape, type }) =>
              shape.name === 'sp' &&
              types.includes(type) &&
              (type === 'title' || !isCaption(file, xml, shape, layout)),
          )?.shape,
      )
  return title && body && { part, layout, xml, title, body, isPlain, isDrawn }
}

const paragraphsIn = (xml: string, shape: Element): Element[] =>
  [...childrenOf(xml, childOf(xml, shape, 'txBody') ?? shape)].filter(({ name }) => name === 'p')

/** The paragraphs of a shape that say something. */
const linesOf = (xml: string, shape: Element) =>
  paragraphsIn(xml, shape).filter((paragraph) => paragraphText(xml, paragraph).trim())

/** The letters were made smaller for a longer text. */
const SHRUNK = /(?<=<a:normAutofit)\s[^>/]*/g
const LINK = /<a:hlink\w+\b[^>]*(?:\/>|>.*?<\/a:hlink\w+>)/gs
const REFERENCE = /(\sr:\w+=)"([^"]+)"/g

/** Puts in `part` as a slide that looks like that one, with the same margins, ground and transition. */
export function putSlideLike(
  file: OfficePackage,
  part: string,
  model: Model,
  [title, ...bullets]: string[],
): void {
  const { xml, layout } = model
  const textsOf = ({ start }: Element) =>
    start === model.title.start ? [title] : start === model.body.start ? bullets : []
  const shapes = shapesIn(xml).map((shape) => {
    const texts = textsOf(shape)
    const isText = [model.title, model.body].some(({ start }) => start === shape.start)
    const isKept = !isText && (model.isDrawn || MARGINS.includes(placeholderType(xml, shape) ?? ''))
    const own = isKept ? xml.slice(shape.start, shape.end) : ''
    return { ...shape, markup: texts.length ? withLines(xml, shape, texts) : own }
  })
  // What moves names the shapes of its own slide.
  const others = [elementOf(xml), elementOf(xml, 'cSld')].flatMap((parent) =>
    [...childrenOf(xml, parent)].filter(({ name }) => name === 'timing' || name === 'extLst'),
  )
  const slide = [...shapes, ...others.map((other) => ({ ...other, markup: '' }))]
    .sort((a, b) => b.start - a.start)
    .reduce((text, { start, end, markup }) => replaced(text, start, end, markup), xml)
    .replace(SHRUNK, '')
    .replace(LINK, '')
  file.refer(part, 'slideLayout', layout)
  const references = new Map(file.references(model.part).map((reference) => [reference.id, reference]))
  const copied = slide.replace(REFERENCE, (all, name, id) => {
    const { type = '', target = '' } = references.get(id) ?? {}
    return target ? `${name}"${file.refer(part, type, target)}"` : all
  })
  file.put(part, withAttribute(copied, elementOf(copied)!, 'show'))
}

/** A shape with other texts, each in the look of those of its level. */
function withLines(xml: string, shape: Element, texts: string[]): string {
  const lines = linesOf(xml, shape)
  const levelOf = (line: Element) => {
    const settings = childOf(xml, line, 'pPr')
    return Number((settings && attribute(xml, settings, 'lvl')) ?? 0)
  }
  const added = texts.map((text) => {
    const words = text.trimStart()
    const level = (text.length - words.length) / 2
    const like = lines.find((line) => levelOf(line) === level)
    return like ? paragraphLike(xml, like, words) : slideParagraph(text)
  })
  const all = paragraphsIn(xml, shape)
  return xml.slice(shape.start, all[0].start) + added.join('') + xml.slice(all.at(-1)!.end, shape.end)
}

/** The layout shows how each level looks. */
export function slideParagraph(text: string): string {
  const words = text.trimStart()
  const level = (text.length - words.length) / 2
  return `<a:p>${level ? `<a:pPr lvl="${level}"/>` : ''}${markedRuns('<p:sld/>', 'a:', words, '')}</a:p>`
}
