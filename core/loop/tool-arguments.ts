import type { CompletionResult } from '../../common/models/models.ts'
import { isRecord } from '../../common/records.ts'
import { isTooDeep } from '../../common/shape.ts'
import type { Caller, RiskName, ToolArgs, ToolDefinition } from '../../common/tools.ts'
import { fitArguments, readWritten } from './fit-arguments.ts'

type Call = CompletionResult['toolCalls'][number]

interface ReadArguments {
  /** What the tool gets; nothing when the model wrote no JSON record. */
  args?: ToolArgs
  /** What the step, the approval card and later requests show. */
  shown: ToolArgs
}

/** What is nested too deep could be neither saved nor sent. */
const isArguments = (value: unknown): value is ToolArgs => isRecord(value) && !isTooDeep(value)

/** `String` throws on a record with a field of this name, and nearly every tool's label would. */
const hidesToString = (value: unknown): boolean =>
  typeof value === 'object' &&
  value !== null &&
  (Object.hasOwn(value, 'toString') || Object.values(value).some(hidesToString))

/** A connector's tool only passes them on. */
export const canTake = (tool: ToolDefinition | undefined, args: ToolArgs): boolean =>
  !!tool?.mcpName || !hidesToString(args)

/** What small models put around the arguments, at times together with the name of the tool. */
const WRAPPERS = ['arguments', 'parameters', 'args']

/** The arguments out of a record around them. Read as they stand, they would all be missing, and the tool guess. */
function unwrapped(args: unknown, { name, parameters }: ToolDefinition): unknown {
  const known = parameters.properties
  if (!isRecord(args) || !isRecord(known)) return args
  const wrapper = WRAPPERS.find((key) => Object.hasOwn(args, key))
  const isCall = Object.keys(args).every((key) => key === wrapper || (key === 'name' && args.name === name))
  if (!wrapper || !isCall || Object.hasOwn(known, wrapper)) return args
  const inner = args[wrapper]
  const read = typeof inner === 'string' ? readWritten(inner) : inner
  return isRecord(read) ? read : args
}

export function readArguments({ args: text }: Call, tool?: ToolDefinition): ReadArguments {
  const read = text.trim() ? readWritten(text) : null
  const written = tool ? unwrapped(read, tool) : read
  const value = tool && isArguments(written) ? fitArguments(written, tool) : written
  // Some models send `null` to a tool without parameters.
  const args = value === null ? {} : isArguments(value) && canTake(tool, value) ? value : undefined
  if (tool?.redactArgs) return { args, shown: tool.redactArgs(args ?? {}) }
  return { args, shown: args ?? { _raw: text } }
}

export const riskOf = ({ risk }: ToolDefinition, shown: ToolArgs, ctx?: Caller): RiskName =>
  typeof risk === 'function' ? risk(shown, ctx) : risk

/** The arguments as later requests repeat them: always a record, since servers refuse anything else. */
export function keptArguments(call: Call, tools: ToolDefinition[]): string {
  const tool = tools.find(({ name }) => name === call.name)
  if (!tool?.redactArgs && isRecordText(call.args)) return call.args
  return JSON.stringify(readArguments(call, tool).shown)
}

function isRecordText(text: string): boolean {
  try {
    return isArguments(JSON.parse(text))
  } catch {
    return false
  }
}
