import type { App } from '../../common/app.ts'
import type { Checkpoint } from '../../common/chats/chats.ts'
import type { ModelInfo, ModelMessage, ModelRef } from '../../common/models/models.ts'
import type { CallerContext, ToolDefinition } from '../../common/tools.ts'
import { areOneQuestion, beginsTurn } from '../models/origins.ts'
import type { Helper } from '../uploads/attachments.ts'
import { isCheckpointBlock } from './checkpoints.ts'
import type { Compacted } from './request.ts'

/** What a chat or an agent says of its talk with a model; how much of it is sent, `nextRequest` decides. */
export interface Talk {
  app: App
  ref: ModelRef
  info: ModelInfo
  /** Without the system message. The list grows while the model works; only a summary takes something out of it. */
  messages: ModelMessage[]
  /** All tools that the model may use. */
  tools: ToolDefinition[]
  /** The names of those that the talk is about, or of their families: they are never left out. */
  wanted?: string[]
  /** Whom an agent can ask about what the model cannot take. */
  helper?: Helper
  /** The system message for the tools that are in. */
  systemPrompt(tools: ToolDefinition[]): string
  /** Whoever keeps the talk keeps this record with it. */
  memory: TalkMemory
  /** Keeps a summary with the talk that it belongs to. `last` is the newest message that it stands for. */
  keepSummary?(checkpoint: Checkpoint, last: ModelMessage): void
  ctx: CallerContext
  signal?: AbortSignal
}

/** What lasts from one request of a talk to the next, and from one question to the next. */
export interface TalkMemory {
  /** Where not all tools have room. */
  chosen?: ChosenTools
  /** Tools that the model has asked for. */
  brought?: Set<string>
  /** The system message holds for a whole turn, whatever is remembered meanwhile. */
  prompt?: { question: unknown; tools: string; message: ModelMessage }
  /** What a system message was cut to that is too long for the window. */
  cutPrompt?: { of: ModelMessage['content']; as: ModelMessage }
  /** The last request, as far as it has to be repeated word for word. */
  sent?: SentMessages
  /** A summary that failed, and the number of turns from which on the next is tried. */
  failedSummary?: { error: string; nextAt: number }
  /** A summary that the person has asked for, while it is being written. */
  compacting?: Promise<Compacted>
}

/** The tools that were chosen for a talk. */
export interface ChosenTools {
  /** The model that the tools were chosen for. */
  model: string
  names: Set<string>
  /** Tools that were wanted too, and had no room. */
  missed: Set<string>
}

interface SentMessages {
  system: ModelMessage
  tools: ToolDefinition[]
  /** The messages of the talk, and what they were cut to. */
  of: ModelMessage[]
  as: ModelMessage[]
  /** The window that the messages were cut for. */
  size: number
}

/** The messages of a talk by how much an answer needs them. */
export interface TalkParts {
  /** What stands for the earliest turns. */
  summary: ModelMessage[]
  older: ModelMessage[]
  /** The turn before the question, which is mostly about it. */
  last: ModelMessage[]
  question: ModelMessage[]
  /** What the model has done about it so far. */
  turn: ModelMessage[]
}

export function partsOf(messages: ModelMessage[]): TalkParts {
  const from = isCheckpointBlock(messages[0]) ? 1 : 0
  const asked = messages.findLastIndex(beginsTurn)
  const question = Math.max(from, startOfTurn(messages, asked))
  const before = messages.findLastIndex((message, i) => i < question && beginsTurn(message))
  const last = Math.max(from, startOfTurn(messages, before))
  return {
    summary: messages.slice(0, from),
    older: messages.slice(from, last),
    last: messages.slice(last, question),
    question: messages.slice(question, asked + 1),
    turn: messages.slice(Math.max(from, asked + 1)),
  }
}

/** Questions that were answered together are one turn: neither a cut nor a summary parts one from its answer. */
function startOfTurn(messages: ModelMessage[], asked: number): number {
  let start = asked
  while (start > 0 && areOneQuestion(messages[start - 1], messages[start])) start--
  return start
}

/** Where the turns begin. */
export const turnStarts = (messages: ModelMessage[]): number[] =>
  messages.flatMap((message, i) => (beginsTurn(message) && startOfTurn(messages, i) === i ? i : []))
