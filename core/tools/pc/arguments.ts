/** A text that the model must give. Anything else in its place would be written or run as "[object Object]". */
export function textArgument(args: Record<string, unknown>, name: string): string {
  const value = args[name]
  if (typeof value !== 'string') throw new Error(`"${name}" is missing; give it as a text.`)
  return value
}

/** Small models write numbers and flags as texts. */
export function wholeArgument(value: unknown, fallback: number): number {
  const number = value === '' || value === null ? Number.NaN : Math.trunc(Number(value))
  return Number.isNaN(number) ? fallback : number
}

export const isOn = (value: unknown): boolean => value === true || value === 'true'
