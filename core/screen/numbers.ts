import { clamp, numberOf } from '../../common/numbers.ts'

/** Whatever a model wrote, as a whole number between the two; what is no number counts as 0. */
export function wholeWithin(value: unknown, least: number, most: number): number {
  return clamp(Math.round(numberOf(value)), least, most)
}
