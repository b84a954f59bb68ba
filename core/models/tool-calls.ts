import { safeJson } from '../../common/json.ts'
import type { CompletionResult } from '../../common/models/models.ts'

type ToolCall = CompletionResult['toolCalls'][number]

/** A piece of a tool call. Servers disagree on which fields they repeat and which they leave out. */
interface CallFragment {
  index?: number | null
  id?: string | null
  function?: { name?: string | null; arguments?: unknown } | null
}

/** Puts the tool calls of one answer together. */
export class ToolCalls {
  #calls: (ToolCall & { index: number })[] = []

  add({ index, id, function: part }: CallFragment): void {
    const given = part?.arguments ?? ''
    const args = typeof given === 'string' ? given : JSON.stringify(given)
    const piece = { id: id ?? '', name: part?.name ?? '', args }
    const call = this.#continuedBy(piece, index ?? 0)
    if (!call) {
      this.#calls.push({ ...piece, index: index ?? 0 })
      return
    }
    call.id ||= piece.id
    if (piece.name !== call.name) call.name += piece.name
    call.args += piece.args
  }

  /** In the order in which they began, each with a name and an id. */
  list(): ToolCall[] {
    return this.#calls
      .filter(({ name }) => name)
      .map(({ id, name, args }, i) => ({ id: id || `call_${Date.now()}_${i}`, name, args }))
  }

  /** No call when the piece opens a new one: some servers give all calls of an answer the same index. */
  #continuedBy({ id, name, args }: ToolCall, index: number): ToolCall | undefined {
    const calls = this.#calls.filter((call) => call.index === index)
    const call = calls.find((call) => id && call.id === id) ?? calls.at(-1)
    if (!call) return
    // Bare arguments open nothing, also where every fragment bears a fresh id.
    if (!name && args) return call
    if (id && call.id) return id === call.id ? call : undefined
    return args.startsWith('{') && safeJson(call.args, null) ? undefined : call
  }
}
