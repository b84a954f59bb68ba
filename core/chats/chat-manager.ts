import type { App } from '../../common/app.ts'
import type { Chat } from '../../common/chats/chats.ts'
import type { TurnOptions } from '../../common/chats/messages.ts'
import type { ModelRef } from '../../common/models/models.ts'
import { type AsideOptions, askInTalk } from '../context/ask-in-talk.ts'
import { methodsOf } from '../system/methods.ts'
import { compactNow, editCheckpoint, getCheckpoints, getContext, undoCompaction } from './context.ts'
import { feedbackSummary, setFeedback } from './feedback.ts'
import { fork } from './fork.ts'
import { postNote } from './notes.ts'
import { edit, regenerate, restoreEarlier, savePrivate, setStructuredState } from './operations.ts'
import { send, unqueue } from './queue.ts'
import { readAhead, type SentAhead } from './read-ahead.ts'
import { continueAfterRestart, markInterrupted, pauseForRestart } from './resume.ts'
import { type AgentWait, noteWait } from './resume-file.ts'
import type { KeptTalk } from './talk.ts'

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

  #method = methodsOf<ChatManager>(this)

  /** Stores a message and starts its answer; while another answer runs, the message waits for it. */
  send = this.#method(send)
  /** Takes a waiting message back. */
  unqueue = this.#method(unqueue)
  /** Posts the result of background work, as a text or as parts, once no answer is running in the chat. */
  postNote = this.#method(postNote)
  /** Stops the answers for an update, and gives the chats that are to go on after it. */
  pauseForRestart = this.#method(pauseForRestart)
  markInterrupted = this.#method(markInterrupted)
  /** Goes on with what a restart cut off, once the agents that the chat was waiting for have finished. */
  continueAfterRestart = this.#method(continueAfterRestart)
  /** Answers again. The note reaches the model once. */
  regenerate = this.#method(regenerate)
  edit = this.#method(edit)
  /** Puts back what the newest answer has taken the place of. */
  restoreEarlier = this.#method(restoreEarlier)
  /** A new chat that begins as a copy of this one, up to a message or whole. */
  fork = this.#method(fork)
  savePrivate = this.#method(savePrivate)
  /** `rating` is "up", "down" or null, which takes it back. */
  setFeedback = this.#method(setFeedback)
  feedbackSummary = this.#method(feedbackSummary)
  setStructuredState = this.#method(setStructuredState)
  readAhead = this.#method(readAhead)
  compactNow = this.#method(compactNow)
  getCheckpoints = this.#method(getCheckpoints)
  getContext = this.#method(getContext)
  undoCompaction = this.#method(undoCompaction)
  editCheckpoint = this.#method(editCheckpoint)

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

  /** For `using`, around a wait for agents: after a restart or a kill the chat goes on with their reports. */
  awaitsAgents(chatId: string | null | undefined, agentIds: string[]): Disposable {
    return noteWait(this.app, { chatId: chatId ?? '', agentIds })
  }

  /** Asks something of the program's own where a local server knows the chat already; nothing where none does. */
  async askInTalk(chatId: string, question: string, options: AsideOptions): Promise<string | undefined> {
    const talk = this.talks.get(chatId)?.talk
    if (!talk) return
    // A refusal may have taught something of the model since.
    talk.info = await this.app.models.info(talk.ref)
    return askInTalk(talk, this.app.models.window(talk.info), question, options)
  }
}
