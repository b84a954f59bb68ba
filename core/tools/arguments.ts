import { clamp } from '../../common/numbers.ts'
import { asText, textOf } from '../../common/text.ts'
import type { Tool, ToolCategory, ToolDefinition } from '../../common/tools.ts'

/** A text that the model must give. Anything else in its place would be written or run as "[object Object]". */
export function textArgument(args: Record<string, unknown>, name: string): string {
  const value = args[name]
  if (typeof value !== 'string') throw new Error(`"${name}" is missing; give it as a text.`)
  return value
}

/** A whole number between the two; `usual` where the model gives none. */
export function wholeArgument(value: unknown, usual: number, least = -Infinity, most = Infinity): number {
  const number = value === '' || value == null ? Number.NaN : Math.trunc(Number(value))
  return Number.isNaN(number) ? usual : clamp(number, least, most)
}

/** A text that the model may leave out; empty then. A list of one counts as that one. */
export const optionalText = (value: unknown): string => [value].flat().map(asText).join()

/** One of the names, to narrow a list by. Models also write "all", which narrows nothing. */
export const oneOf = <Name extends string>(names: readonly Name[], value: unknown): Name | undefined =>
  names.find((name) => name === value)

/** The schema of a record: the names of those fields that it must have, then all of them. */
export const fields = <Properties extends object>(required: string[], properties: Properties) => ({
  type: 'object' as const,
  properties,
  ...(required.length && { required }),
})

/** The tools of a family: an agent gets them all, by the name of their group. */
export const ofGroup = (category: ToolCategory, tools: Tool[]): ToolDefinition[] =>
  tools.map((tool) => Object.assign(tool, { category, parameters: tool.parameters ?? fields([], {}) }))

const kind = (type: string) => (description: string) => ({ type, description })
/** Fields of a schema, each with what models are told of it. */
export const text = kind('string')
export const flag = kind('boolean')
export const whole = kind('integer')

/** The `properties` of a schema, for texts whose names say all. */
export const textParameters = (...names: string[]) =>
  Object.fromEntries(names.map((name) => [name, { type: 'string' }]))

export const TEXT_LIST = { type: 'array', items: { type: 'string' } }

export const listOf = (value: unknown): unknown[] => (value ? [value].flat() : [])

export const textsOf = (value: unknown): string[] => listOf(value).map(textOf).filter(Boolean)

/** The parameters of a tool that needs an id and no more. */
export const NEEDS_ID = fields(['id'], textParameters('id'))

/**
 * What a change names. An empty field is to be cleared; but some models fill in the whole form, and leave empty what is
 * to stay.
 */
export function changesIn(args: Record<string, unknown>, fields: string[]): Record<string, unknown> {
  const isForm = fields.every((field) => field in args) && fields.some((field) => args[field] === '')
  const isEmpty = (value: unknown) => !value || (Array.isArray(value) && !value.length)
  const isMeant = (value: unknown) => value != null && !(isForm && isEmpty(value))
  return Object.fromEntries(Object.entries(args).filter(([, value]) => isMeant(value)))
}
