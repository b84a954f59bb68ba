/** Many small models write their tool calls as text, where the server does not read them out of it. */
import { readWrittenJson } from '../../common/json.ts'
import type { CompletionResult } from '../../common/models/models.ts'
import { isRecord } from '../../common/records.ts'

type Call = CompletionResult['toolCalls'][number]

/** What stands around a call, without spaces. */
const WRAPPERS = ['```json', '```xml', '```', '<tool_call>', '[']
/** By so many characters, a text has shown whether it begins like a call. */
const BEGINNING = 400

/** Whether a text that is still being written may be nothing but calls of these tools. */
function mayBeCalls(text: string, names: string[]): boolean {
  if (!names.length) return false
  let begun = text.slice(0, BEGINNING).replace(/\s+/g, '')
  for (;;) {
    if (WRAPPERS.some((wrapper) => wrapper !== begun && wrapper.startsWith(begun))) return true
    const wrapper = WRAPPERS.find((wrapper) => begun.startsWith(wrapper))
    if (!wrapper) break
    begun = begun.slice(wrapper.length)
  }
  const beginsLike = (call: string) => begun.startsWith(call) || call.startsWith(begun)
  return (
    beginsLike('{"type":"function",') ||
    names.some((name) =>
      [`{"name":"${name}","arguments":`, `{"name":"${name}","parameters":`, `<function=${name}>`].some(
        beginsLike,
      ),
    )
  )
}

const FENCED = /^```\w*([\s\S]*?)(?:```)?$/
const TAGGED = /<tool_call>([\s\S]*?)(?:<\/tool_call>|$)/g
const MARKED = /<function=([\w.-]+)>([\s\S]*?)(?:<\/function>|$)/g
const MARKED_ARGUMENT = /<parameter=([\w.-]+)>\n?([\s\S]*?)\n?<\/parameter>/g
/** Several calls, one behind the other. */
const BETWEEN = /(?<=\})\s*(?=\{\s*"name")/

/** The calls of which a text consists; none when it says anything else, or names another tool. */
export function writtenCalls(text: string, names: string[]): Call[] {
  const bare = text.trim().replace(FENCED, '$1').trim()
  const inner = bare.startsWith('<tool_call>') ? onlyMatches(bare, TAGGED)?.map(([, call]) => call) : [bare]
  const calls = (inner ?? []).flatMap((piece) => readCalls(piece.trim()) ?? [undefined])
  const isSound = calls.every((call) => call && names.includes(call.name))
  return isSound ? calls.map((call, i) => ({ id: `call_${Date.now()}_${i}`, ...call! })) : []
}

function readCalls(text: string): Omit<Call, 'id'>[] | undefined {
  if (text.startsWith('<'))
    return onlyMatches(text, MARKED)?.map(([, name, given]) => ({ name, args: markedArguments(given) }))
  try {
    const written = text.split(BETWEEN).flatMap((call) => readWrittenJson(call))
    const calls = written.map(readCall)
    return calls.every((call) => call !== undefined) ? calls : undefined
  } catch {}
}

function readCall(written: unknown): Omit<Call, 'id'> | undefined {
  if (!isRecord(written)) return
  const { type, id, name, arguments: given, parameters = given, ...rest } = written
  if (isRecord(rest.function)) return readCall(rest.function)
  if (Object.keys(rest).length || typeof name !== 'string') return
  if (typeof parameters === 'string') return { name, args: parameters }
  if (isRecord(parameters)) return { name, args: JSON.stringify(parameters) }
}

function markedArguments(text: string): string {
  const marked = [...text.matchAll(MARKED_ARGUMENT)].map(([, name, value]) => [name, value])
  return marked.length ? JSON.stringify(Object.fromEntries(marked)) : text.trim()
}

/** All matches, where nothing stands beside them. */
function onlyMatches(text: string, pattern: RegExp): RegExpExecArray[] | undefined {
  return text.replace(pattern, '').trim() ? undefined : [...text.matchAll(pattern)]
}

/** Holds a text back for as long as it may turn out to be a call, and lets every other one through at once. */
export class CallFilter {
  #names: string[]
  #say: (text: string) => void
  #held = ''
  #isOpen = false

  constructor(names: string[], say: (text: string) => void) {
    this.#names = names
    this.#say = say
  }

  hear(piece: string): void {
    this.#held += piece
    if (this.#isOpen || !mayBeCalls(this.#held, this.#names)) this.open()
  }

  /** Says what is held, and holds nothing more. */
  open(): void {
    this.#isOpen = true
    const text = this.#take()
    if (text) this.#say(text)
  }

  /** Begins anew with the next text. Gives what was held. */
  restart(): string {
    this.#isOpen = false
    return this.#take()
  }

  /** Ends the text: the calls that it was, or none, and then it is said. */
  end(): Call[] {
    const calls = this.#held ? writtenCalls(this.#held, this.#names) : []
    if (calls.length) this.#take()
    else this.open()
    return calls
  }

  #take(): string {
    const held = this.#held
    this.#held = ''
    return held
  }
}
