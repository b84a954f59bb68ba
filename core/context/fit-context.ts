import type { ModelInfo, ModelMessage } from '../../common/models/models.ts'
import { truncateAgain } from '../../common/text.ts'
import { estimateTokens } from '../../common/tokens.ts'
import { isCheckpointBlock } from './checkpoints.ts'
import { beginsTurn } from './origins.ts'
import { roomOf } from './window.ts'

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

/** What a turn needs to lose none of its steps: of its older results the short form will do. */
export function tokensOfTurn(turn: ModelMessage[]): number {
  const spared = oldResults(turn).map(({ content }) => savedBy(content, OLD_RESULT))
  return spared.reduce((tokens, saved) => tokens - saved, estimateTokens(turn))
}

/**
 * Trims the list in place until it fits the model's window less a reserve for the answer. The newest message
 * of the person stays, and so does the newest step towards its answer.
 */
export function fitContext(messages: ModelMessage[], info: ModelInfo, extraTokens = 0): void {
  const room = roomOf(info, extraTokens)
  const over = estimateTokens(messages) - room
  if (over <= 0) return
  const question = messages.findLast(beginsTurn)
  const part = Math.max(1, Math.floor(room * PART))
  const spare = Math.ceil(over / part) * part - over

  const trim = new Trim(messages, over + spare)
  shortenOldResults(trim)
  removeOldMedia(trim, question)
  removeTurns(trim, question, spare)
  // A question that fills the room does not cost every step: the model would take the same ones again.
  const asked = estimateTokens(messages.filter((message) => isNeeded(message, question)))
  const toCut = Math.max(0, Math.min(asked - (room - part), savedBy(question?.content ?? '', LAST_RESORT)))
  trim.over -= spare + toCut
  removeSteps(trim, question)
  trim.over += toCut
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
    this.replace(message, shortened(message.content, length))
  }

  /** Leaves the texts of a message as long as there is room for, and `least` characters at the least. */
  cutWhatIsOver(message: ModelMessage, least: number) {
    let fits = least
    let tooLong = least
    while (savedBy(message.content, tooLong) >= this.over) tooLong *= 2
    while (tooLong - fits > 1) {
      const length = Math.floor((fits + tooLong) / 2)
      if (savedBy(message.content, length) >= this.over) fits = length
      else tooLong = length
    }
    this.shorten(message, fits)
  }
}

function shortened(content: ModelMessage['content'], length: number): ModelMessage['content'] {
  const short = (text: string) => (text.length > length + CUT_NOTE ? truncateAgain(text, length) : text)
  if (typeof content === 'string') return short(content)
  // Parts are shared with other requests: they are replaced, never changed.
  return content.map((part) => (part.type === 'text' ? { ...part, text: short(part.text) } : part))
}

const savedBy = (content: ModelMessage['content'], length: number) =>
  estimateTokens(content) - estimateTokens(shortened(content, length))

const oldResults = (messages: ModelMessage[]) =>
  messages.filter(({ role }) => role === 'tool').slice(0, -FRESH_RESULTS)

function shortenOldResults(trim: Trim) {
  for (const result of oldResults(trim.messages)) {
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
function removeTurns(trim: Trim, question: ModelMessage | undefined, spare: number) {
  const { messages } = trim
  const start = messages[0]?.role === 'system' ? 1 : 0
  for (const from of isCheckpointBlock(messages[start]) ? [start + 1, start] : [start]) {
    while (trim.over > 0 && messages.length - start > 2 && messages[from] !== question) {
      const next = messages.findIndex((message, i) => i > from && beginsTurn(message))
      if (next < 0) break
      if (messages[next] === question && shortenTurn(trim, messages.slice(from, next), spare)) return
      trim.remove(from, next)
    }
  }
}

/** The question is mostly about the turn before it and its files: where cutting that is enough, it stays. */
function shortenTurn(trim: Trim, turn: ModelMessage[], spare: number): boolean {
  const saving = turn.reduce((sum, { content }) => sum + savedBy(content, LAST_RESORT), 0)
  if (saving < trim.over - spare) return false
  trim.over -= spare
  for (const message of turn) if (trim.over > 0) trim.cutWhatIsOver(message, LAST_RESORT)
  trim.over += spare
  return true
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

const isNeeded = (message: ModelMessage, question: ModelMessage | undefined) =>
  message === question || message.role === 'system'

/** What the model has to work with is cut last, but never to a scrap. */
function shortenTexts(trim: Trim, question: ModelMessage | undefined) {
  const needed = trim.messages.filter((message) => isNeeded(message, question)).reverse()
  const others = trim.messages.filter((message) => !isNeeded(message, question))
  const shorten = (messages: ModelMessage[], length: number) => {
    for (const message of messages) if (trim.over > 0) trim.cutWhatIsOver(message, length)
  }
  shorten(others, LAST_RESORT)
  shorten(needed, LAST_RESORT)
  for (let length = LAST_RESORT / 2; length >= SCRAP; length /= 2) shorten(others, length)
}
