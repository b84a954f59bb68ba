/** Counts and remembers what a scripted model reads, as a real server does. */
import type { Answer } from './model-server.ts'

/**
 * A token, by the shape of the text: near to what real tokenizers give, and unlike the program's own
 * estimate.
 */
const TOKEN =
  /\d| ?[\u3040-\u9fff][\u3040-\u7fff]?| ?[\uac00-\ud7af]{1,2}| ?[\u0400-\u04ff]{1,3}| ?[A-Za-z\u00c0-\u024f]{1,14}| ?[^\sA-Za-z\d]{1,3}|\s+/g

export const countTokens = (text: string): number => text.match(TOKEN)?.length ?? 0

/** Ends an answer where its room does. One that comes piece by piece is the test's own affair. */
export function cutToRoom(answer: Answer, room: number): Answer {
  const { text, endless } = answer
  if (typeof text !== 'string' || room === Infinity) return answer
  const pieces = text.match(TOKEN) ?? []
  if (!endless && pieces.length <= room) return answer
  const kept = Array.from(
    { length: endless ? room : Math.min(room, pieces.length) },
    (_, at) => pieces[at % pieces.length],
  )
  return { ...answer, text: kept.join(''), endless: false, finish: 'length' }
}

const PICTURE = '<picture>'
const PICTURE_TOKENS = 576

const tokensOf = (prompt: string) => countTokens(prompt) + (prompt.split(PICTURE).length - 1) * PICTURE_TOKENS

/** A request as the model reads it. Tools stand at its beginning, so other tools mean that all is read anew. */
export function renderPrompt({ messages, tools }: { messages: any[]; tools?: unknown[] }): string {
  // Real templates write a space behind each colon and comma, which costs a fifth more.
  const json = JSON.stringify(tools ?? []).replace(/[:,](?=["[{])/g, '$& ')
  const definitions = tools?.length ? `<tools>${json}</tools>\n` : ''
  return definitions + messages.map(renderMessage).join('')
}

function renderMessage({ role, content, images = [], tool_calls: calls = [] }: any): string {
  const parts = typeof content === 'string' ? [content] : (content ?? []).map(renderPart)
  const asked = calls.map(({ function: { name, arguments: args } }: any) =>
    JSON.stringify({ name, args: typeof args === 'string' ? args : JSON.stringify(args) }),
  )
  return `<|${role}|>${[...images.map(() => PICTURE), ...parts, ...asked].join('\n')}<|end|>\n`
}

const renderPart = (part: { type: string; text?: string }) =>
  part.type === 'text' ? part.text : `${PICTURE}${JSON.stringify(part).slice(-40)}`

/** What a server still knows of the conversations that it read last: one in each slot. */
export class PromptReader {
  #slots: string[]

  constructor(slots: number) {
    this.#slots = Array(slots).fill('')
  }

  /** Loaded anew, a model has forgotten everything. */
  forget(): void {
    this.#slots.fill('')
  }

  /** The tokens of a prompt, and those of them that no slot knew. */
  read(prompt: string): { tokens: number; anew: number } {
    const known = this.#slots.map((slot) => sharedLength(slot, prompt))
    const best = known.indexOf(Math.max(...known))
    const tokens = tokensOf(prompt)
    // A talk that only shares its beginning with another takes the slot that was used longest ago.
    const goesOn = known[best] > prompt.length / 2
    this.#slots.splice(goesOn ? best : 0, 1)
    this.#slots.push(prompt)
    return { tokens, anew: Math.min(tokens, Math.max(1, tokensOf(prompt.slice(known[best])))) }
  }

  /** What the model has just answered stands in its memory too. */
  keep(answer: string): void {
    this.#slots[this.#slots.length - 1] += `<|assistant|>${answer}<|end|>\n`
  }
}

function sharedLength(a: string, b: string): number {
  const end = Math.min(a.length, b.length)
  let at = 0
  while (at < end && a.charCodeAt(at) === b.charCodeAt(at)) at++
  return at
}
