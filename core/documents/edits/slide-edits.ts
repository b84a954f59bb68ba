/** Which slide an edit means, and what it says afterwards. */
import { asText } from '../../../common/text.ts'
import { checkedText, refuse, slideBullets, TEXT_FIELDS } from '../model.ts'
import type { Op } from './operations.ts'
import { tellPlace, wantedPlace } from './place.ts'
import { THANKS } from './signatures.ts'

/** The title of a last slide behind which nobody wants another. */
const CLOSING = new RegExp(String.raw`^\W*(?:${THANKS}|questions|q ?& ?a|fragen)(?!\p{L}).{0,20}$`, 'iu')

/** From 0. */
export function slideIndex(op: Op, slides: unknown[]): number {
  const wish = op.index ?? op.slide ?? 0
  const index = Number(wish)
  if (Number.isNaN(index)) refuse(`no slide "${asText(wish)}". Give its index, counted from 0.`)
  return index in slides ? index : refuse(`no slide ${index + 1}.`)
}

export const newSlideTitle = (op: Op): string =>
  checkedText(op.title ?? op.text, 'slide title') || refuse('a slide needs a title.')

/** Also what a model calls otherwise. */
export const newBullets = (op: Op): string[] =>
  slideBullets(Object.fromEntries(['bullets', ...TEXT_FIELDS].map((name) => [name, op[name]])))

/** Of a new slide: without a place, at the end of the talk. */
export function placeOfSlide(op: Op, title: string, titles: string[]): number {
  const isClosed = titles.length > 1 && CLOSING.test(titles.at(-1)!) && !CLOSING.test(title)
  return wantedPlace(op, titles, 'slide') ?? titles.length - (isClosed ? 1 : 0)
}

/** `titles` are those from before. */
export const tellNewSlide = (titles: string[], at: number, title: string) => ({
  change: `slide ${at + 1} added${tellPlace(titles.toSpliced(at, 0, title), at)}`,
  from: at < titles.length ? at : undefined,
  last: at,
})
