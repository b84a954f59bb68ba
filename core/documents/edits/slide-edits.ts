/** Which slide an edit means, and what it says afterwards. */
import { asText } from '../../../common/text.ts'
import { checkedText, refuse, slideBullets, TEXT_FIELDS } from '../model.ts'
import type { Op } from './operations.ts'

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
