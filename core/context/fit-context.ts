import type { ModelInfo, ModelMessage } from '../../common/models/models.ts'
import { truncate } from '../../common/text.ts'
import { estimateTokens } from '../../common/tokens.ts'
import { isCheckpointBlock } from './checkpoints.ts'
import { beginsTurn } from './origins.ts'

const DEFAULT_WINDOW = 32_768
const MAX_RESERVE = 8192
const RESERVE_SHARE = 4

/** Tool results that stay whole at first, and what is left of the others. */
const FRESH_RESULTS = 3
const OLD_RESULT = 1500
/**
 * Earlier turns leave in parts of this share of the room. Were each request to drop only what it must, each
 * would begin differently, and a model server would read the whole conversation again at every question.
 */
const PART = 1 / 4
/** What is left of any text when nothing else helps. */
const LAST_RESORT = 8000
const SCRAP = 1000
/** The note in a shortened text: what is longer by no more than this has been shortened before. */
const CUT_NOTE = 40

/** A model's window, and the part of it that stays free for the answer. */
export function windowOf({ context }: Pick<ModelInfo, 'context'>): { window: number; reserve: number } {
  const window = context || DEFAULT_WINDOW
  return { window, reserve: Math.min(MAX_RESERVE, Math.floor(window / RESERVE_SHARE)) }
}

/**
 * Trims the list in place until it fits the model's window less a reserve for the answer. The newest message
 * of the person stays, and so does the newest step towards its answer.
 */
export function fitContext(messages: ModelMessage[], info: ModelInfo, extraTokens = 0): void {
  const { window, reserve } = windowOf(info)
  const room = window - reserve - extraTokens
  const over = estimateTokens(messages) - room
  if (over <= 0) return
  const question = messages.findLast(beginsTurn)
  const part = Math.max(1, Math.floor(room * PART))
  const spare = Math.ceil(over / part) * part - over

  const trim = new Trim(messages, over + spare)
  shortenOldResults(trim)
  removeOldMedia(trim, question)
  removeTurns(trim, question)
  trim.over -= spare
  removeSteps(trim, question)
  shortenTexts(trim, question)
}

class Trim {
  messages: ModelMessage[]
  /** Tokens that are too many. */
  over: number

  constructor(messages: ModelMessage[], over: number) {
    this.messages = messages
    this.over = over
  }

  remove(from: number, to: number) {
    this.over -= estimateTokens(this.messages.splice(from, to - from))
  }

  replace(message: ModelMessage, content: ModelMessage['content']) {
    this.over -= estimateTokens(message.content) - estimateTokens(content)
    message.content = content
  }

  shorten(message: ModelMessage, length: number) {
    const short = (text: string) => (text.length > length + CUT_NOTE ? truncate(text, length) : text)
    const { content } = message
    // Parts are shared with other requests: they are replaced, never changed.
    const shorter =
      typeof content === 'string'
        ? short(content)
        : content.map((part) => (part.type === 'text' ? { ...part, text: short(part.text) } : part))
    this.replace(message, shorter)
  }
}

function shortenOldResults(trim: Trim) {
  for (const result of trim.messages.filter(({ role }) => role === 'tool').slice(0, -FRESH_RESULTS)) {
    if (trim.over <= 0) return
    trim.shorten(result, OLD_RESULT)
  }
}

/** Pictures and files before the last user message, which may be one that shows what a tool has captured. */
function removeOldMedia(trim: Trim, question: ModelMessage | undefined) {
  const last = trim.messages.findLastIndex(({ role }) => role === 'user')
  for (const message of trim.messages.slice(0, Math.max(0, last))) {
    if (trim.over <= 0) return
    if (message === question || typeof message.content === 'string') continue
    const content = message.content.map((part) =>
      part.type === 'text' ? part : { type: 'text' as const, text: `[${part.type} removed to save context]` },
    )
    trim.replace(message, content)
  }
}

/** Whole turns before the question, the oldest first; the summary of still older ones goes last. */
function removeTurns(trim: Trim, question: ModelMessage | undefined) {
  const { messages } = trim
  const start = messages[0]?.role === 'system' ? 1 : 0
  for (const from of isCheckpointBlock(messages[start]) ? [start + 1, start] : [start]) {
    while (trim.over > 0 && messages.length - start > 2 && messages[from] !== question) {
      const next = messages.findIndex((message, i) => i > from && beginsTurn(message))
      if (next < 0) break
      trim.remove(from, next)
    }
  }
}

/** Steps after the question, the oldest first, each with its results and pictures. */
function removeSteps(trim: Trim, question: ModelMessage | undefined) {
  const { messages } = trim
  const isAnswer = ({ role }: ModelMessage) => role === 'assistant'
  const belongs = ({ role, content }: ModelMessage) => role === 'tool' || typeof content !== 'string'
  const asked = question ? messages.indexOf(question) : 0
  while (trim.over > 0) {
    const oldest = messages.findIndex((message, i) => i > asked && isAnswer(message))
    if (oldest < 0 || oldest === messages.findLastIndex(isAnswer)) return
    let end = oldest + 1
    while (belongs(messages[end])) end++
    trim.remove(oldest, end)
  }
}

/** What the model has to work with is cut last, but never to a scrap. */
function shortenTexts(trim: Trim, question: ModelMessage | undefined) {
  const isNeeded = (message: ModelMessage) => message === question || message.role === 'system'
  const needed = trim.messages.filter(isNeeded).reverse()
  const others = trim.messages.filter((message) => !isNeeded(message))
  const shorten = (messages: ModelMessage[], length: number) => {
    for (const message of messages) if (trim.over > 0) trim.shorten(message, length)
  }
  shorten(others, LAST_RESORT)
  shorten(needed, LAST_RESORT)
  for (let length = LAST_RESORT / 2; length >= SCRAP; length /= 2) shorten(others, length)
}
