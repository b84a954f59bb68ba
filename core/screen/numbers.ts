/** Whatever a model wrote, as a whole number between the two; what is no number counts as 0. */
export function wholeWithin(value: unknown, least: number, most: number): number {
  return Math.min(most, Math.max(least, Math.round(numberOf(value))))
}

export const numberOf = (value: unknown): number => (typeof value === 'object' ? 0 : Number(value) || 0)
