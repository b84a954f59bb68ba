import { mainPart } from '../references.ts'
import { attribute, childOf, type Element, elementOf, elementsIn } from './markup.ts'
import type { OfficePackage } from './package.ts'

/** Of the slide: a smaller place has room for the few words beside a picture or below a title. */
const LEAST_SHARE = 0.1

/** Whether a placeholder is too small for points. One without a size of its own has that of its layout, or of all slides. */
export function isCaption(file: OfficePackage, xml: string, shape: Element, layout: string): boolean {
  const main = file.xml(mainPart(file.parts, 'ppt/presentation.xml'))
  const slide = areaOf(main, elementOf(main, 'sldSz'))
  const own = areaOf(xml, sizeOf(xml, shape)) ?? areaInLayout(file.xml(layout), placeOf(xml, shape))
  return !!own && !!slide && own / slide < LEAST_SHARE
}

function areaInLayout(layout: string, place: string | undefined): number | undefined {
  const shape = [...elementsIn(layout, elementOf(layout)!, 'sp')].find(
    (one) => placeOf(layout, one) === place,
  )
  return place && shape ? areaOf(layout, sizeOf(layout, shape)) : undefined
}

const sizeOf = (xml: string, shape: Element) =>
  childOf(xml, childOf(xml, childOf(xml, shape, 'spPr'), 'xfrm'), 'ext')

function areaOf(xml: string, size?: Element): number | undefined {
  return size && Number(attribute(xml, size, 'cx')) * Number(attribute(xml, size, 'cy'))
}

/** A layout numbers its placeholders. */
function placeOf(xml: string, shape: Element): string | undefined {
  const place = elementsIn(xml, shape, 'ph').next().value as Element | undefined
  return place && (attribute(xml, place, 'idx') ?? attribute(xml, place, 'type'))
}
