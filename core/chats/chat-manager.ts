import type { Agent } from '../../common/agents/agent.ts'
import type { App } from '../../common/app.ts'
import type { Chat, Checkpoint, Compaction, ContextEstimate } from '../../common/chats/chats.ts'
import type {
  AssistantMessage,
  Feedback,
  FeedbackSummary,
  MessagePart,
  TurnOptions,
  UserMessage,
} from '../../common/chats/messages.ts'
import type { ModelRef } from '../../common/models/models.ts'
import { type AsideOptions, askInTalk } from '../context/ask-in-talk.ts'
import { compactNow, editCheckpoint, getCheckpoints, getContext, undoCompaction } from './context.ts'
import { feedbackSummary, setFeedback } from './feedback.ts'
import { fork } from './fork.ts'
import { type NoteOptions, postNote } from './notes.ts'
import {
  type BlockState,
  edit,
  regenerate,
  restoreEarlier,
  savePrivate,
  setStructuredState,
} from './operations.ts'
import { send, unqueue } from './queue.ts'
import { readAhead, type SentAhead, type Typed } from './read-ahead.ts'
import { continueAfterRestart, markInterrupted, pauseForRestart } from './resume.ts'
import { type AgentWait, noteWait } from './resume-file.ts'
import type { KeptTalk } from './talk.ts'

declare module '../../common/app.ts' {
  interface App {
    chats: ChatManager
    /** Work is paused for an update, or the program quits: nothing new starts. */
    restarting?: boolean
  }
}

export interface SendOptions extends TurnOptions {
  /** Taken as a text. */
  text?: unknown
  attachmentIds?: string[]
  /** Becomes the chat's model. */
  model?: ModelRef | null
  /** The sender's own id: a message that is already there is returned, and nothing else happens. */
  clientId?: string
  /** Of the sender's clock, who may live far from this PC. */
  timezone?: string
  /** Absent when a person sends it. */
  source?: 'schedule'
}

/** Turns what a person sends into streamed answers, one at a time in each chat. */
export class ChatManager {
  app: App
  /** The answer in progress of each busy chat; it keeps a second one from starting. */
  active = new Map<string, { stop: AbortController; msgId: string }>()
  /** Chats whose answers an update pause stopped. */
  pausing = new Set<string>()
  agentWaits = new Set<AgentWait>()
  /** What is known of the newest talks with their models, by chat. */
  talks = new Map<string, KeptTalk>()
  sentAhead?: SentAhead
  /** Stopped when the person begins to type, and made anew. */
  whileNobodyTypes = new AbortController()

  constructor(app: App) {
    this.app = app
    app.store.watchChats({ deleted: (chatId) => this.talks.delete(chatId) })
  }

  chatOf(chatId: string): Chat {
    const chat = this.app.store.getChat(chatId)
    if (!chat) throw new Error('Chat not found')
    return chat
  }

  /** Stores a message and starts its answer; while another answer runs, the message waits for it. */
  send(chatId: string, options: SendOptions): UserMessage {
    return send(this, chatId, options)
  }

  /** Takes a waiting message back. */
  unqueue(chatId: string, msgId: string): { ok: true } {
    return unqueue(this, chatId, msgId)
  }

  /** Whether an answer was running. */
  stop(chatId: string): boolean {
    const answer = this.active.get(chatId)
    answer?.stop.abort()
    return !!answer
  }

  isBusy(chatId: string): boolean {
    return this.active.has(chatId)
  }

  activeIds(): string[] {
    return [...this.active.keys()]
  }

  /** Posts the result of background work, as a text or as parts, once no answer is running in the chat. */
  postNote(
    chatId: string | null | undefined,
    content: string | MessagePart[],
    options: NoteOptions,
  ): Promise<AssistantMessage | null> {
    return postNote(this, chatId, content, options)
  }

  /** Stops the answers for an update, and gives the chats that are to go on after it. */
  pauseForRestart(): string[] {
    return pauseForRestart(this)
  }

  markInterrupted(): void {
    markInterrupted(this)
  }

  /** For `using`, around a wait for agents: after a restart or a kill the chat goes on with their reports. */
  awaitsAgents(chatId: string | null | undefined, agentIds: string[]): Disposable {
    return noteWait(this.app, { chatId: chatId ?? '', agentIds })
  }

  /** Goes on with what a restart cut off, once the agents that the chat was waiting for have finished. */
  continueAfterRestart(chatId: string, waitFor: Agent[] = []): void {
    continueAfterRestart(this, chatId, waitFor)
  }

  /** Answers again. The note reaches the model once. */
  regenerate(chatId: string, msgId: string, options: TurnOptions & { note?: unknown } = {}): void {
    regenerate(this, chatId, msgId, options)
  }

  edit(chatId: string, msgId: string, text: unknown, options: TurnOptions = {}): void {
    edit(this, chatId, msgId, text, options)
  }

  /** Puts back what the newest answer has taken the place of. */
  restoreEarlier(chatId: string): { ok: true } {
    return restoreEarlier(this, chatId)
  }

  /** A new chat that begins as a copy of this one, up to a message or whole. */
  fork(chatId: string, msgId?: string): Promise<Chat> {
    return fork(this, chatId, msgId)
  }

  savePrivate(chatId: string): Promise<Chat> {
    return savePrivate(this, chatId)
  }

  /** `rating` is "up", "down" or null, which takes it back. */
  setFeedback(
    chatId: string,
    msgId: string,
    rating: unknown,
    note?: unknown,
  ): { ok: true; feedback: Feedback | null } {
    return setFeedback(this, chatId, msgId, rating, note)
  }

  feedbackSummary(owner?: string | null): Promise<FeedbackSummary> {
    return feedbackSummary(this, owner)
  }

  readAhead(typed: Typed): ReturnType<typeof readAhead> {
    return readAhead(this, typed)
  }

  /** Asks something of the program's own where a local server knows the chat already; nothing where none does. */
  async askInTalk(chatId: string, question: string, options: AsideOptions): Promise<string | undefined> {
    const talk = this.talks.get(chatId)?.talk
    if (!talk) return
    // A refusal may have taught something of the model since.
    talk.info = await this.app.models.info(talk.ref)
    return askInTalk(talk, this.app.models.window(talk.info), question, options)
  }

  compactNow(chatId: string, options: { force?: boolean } = {}): ReturnType<typeof compactNow> {
    return compactNow(this, chatId, options)
  }

  getCheckpoints(chatId: string): { checkpoints: Checkpoint[]; compaction: Compaction | null } {
    return getCheckpoints(this, chatId)
  }

  getContext(chatId: string): Promise<ContextEstimate> {
    return getContext(this, chatId)
  }

  undoCompaction(chatId: string): { ok: true; checkpoints: [] } {
    return undoCompaction(this, chatId)
  }

  editCheckpoint(chatId: string, summaryText: unknown): { ok: true; checkpoint: Checkpoint } {
    return editCheckpoint(this, chatId, summaryText)
  }

  setStructuredState(chatId: string, change: BlockState): { ok: true } {
    return setStructuredState(this, chatId, change)
  }
}
