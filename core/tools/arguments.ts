/** A text that the model must give. Anything else in its place would be written or run as "[object Object]". */
export function textArgument(args: Record<string, unknown>, name: string): string {
  const value = args[name]
  if (typeof value !== 'string') throw new Error(`"${name}" is missing; give it as a text.`)
  return value
}

/** A whole number between the two; `usual` where the model gives none. Small models write numbers as texts. */
export function wholeArgument(value: unknown, usual: number, least = -Infinity, most = Infinity): number {
  const number = value === '' || value == null ? Number.NaN : Math.trunc(Number(value))
  return Number.isNaN(number) ? usual : Math.min(Math.max(number, least), most)
}

/** Flags come as texts, too. */
export const isOn = (value: unknown): boolean => value === true || value === 'true'

/** For the question whether a step may run: how much of it is not shown is said. */
export function beginning(value: unknown, length: number): string {
  const text = String(value ?? '')
  const more = text.length - length
  return more > 0 ? `${text.slice(0, length)}\n…[${more} more characters]` : text
}

/** A text that the model may leave out; empty then. */
export const optionalText = (value: unknown): string => String(value ?? '')

/** The `properties` of a schema, for texts whose names say all. */
export const textParameters = (...names: string[]) =>
  Object.fromEntries(names.map((name) => [name, { type: 'string' }]))

export const TEXT_LIST = { type: 'array', items: { type: 'string' } }
