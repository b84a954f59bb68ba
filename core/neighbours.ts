import type { Chat, Checkpoint } from '../common/chats/chats.ts'
import type { AssistantMessage, LibrarySource, MessagePart } from '../common/chats/messages.ts'
import type { ModelMessage } from '../common/models/models.ts'
import type { WebUser } from '../common/state.ts'
import type { AgentRecord as StoredAgent } from './store/agents.ts'

/**
 * What chats and routes call of managers that an application may lack. Whoever builds one of them declares
 * the member beside its class, and takes it out here.
 */
declare module '../common/app.ts' {
  interface App {
    agents?: AgentService
    knowledge?: {
      get(id: string, who?: WebUser): unknown
      retrieveForChat(chat: Chat, userText: string): Retrieved | Promise<Retrieved>
    }
    projects?: Holder & { promptBlock(chat: Chat): string }
    tutor?: Holder & { forChat(chat: Chat): TutorTrack | null }
    folders?: Holder
    people?: { promptBlock(text: string, scope: { owner: string | null }): string }
    gallery?: {
      get(
        id: string,
        scope: { owner: string | null; org: string | null },
      ): { kind: string; title: string; body?: { instructions?: string } } | null
    }
    canvas?: { promptBlock(chatId: string): string }
    playbooks?: { promptBlock(text: string, owner: string | null): string }
    promptLibrary?: { promptBlock(text: string): string }
    /** Finds to-dos in the last exchange. */
    extractTasks?(chat: Chat, answer: AssistantMessage): Promise<unknown>
    /** Starts the claim-by-claim check of an answer. */
    verifyAnswer?(which: { chatId: string; msgId: string; owner?: string }): Promise<{ id: string }>
    retryMedia?(chatId: string, messageId: string): unknown
  }
}

/** Passages of local libraries for one question, as text for the model and as sources. */
interface Retrieved {
  block: string
  sources: LibrarySource[]
}

/** Keeps things that a chat can belong to. */
interface Holder {
  /** Fails where there is no such thing for this person. */
  assertVisible(id: string, who?: WebUser): unknown
}

export interface AgentService {
  /** The live records, by their ids. */
  agents: Map<string, AgentRecord>
  get(id: string): AgentRecord | undefined
  spawn(options: Record<string, unknown>): AgentRecord | Promise<AgentRecord>
  message(id: string, text: string): unknown
  wait(ids: string[], timeoutMs: number, signal?: AbortSignal): Promise<unknown>
  report(agent: AgentRecord, max?: number): string
  list(): AgentRecord[]
  /** The form that is saved and sent. */
  publicAgent(agent: AgentRecord): StoredAgent
}

export interface AgentRecord {
  id: string
  status?: string
  owner?: string | null
  swarmId?: string | null
  parts?: MessagePart[]
  checkpoints?: Checkpoint[]
  /** Its conversation, in memory only. */
  _messages?: ModelMessage[]
  /** The waiting action that started it. */
  outboxId?: string
}

/** What a person learns with the tutor. */
export interface TutorTrack {
  title?: string
  goal: string
  level?: string
  deadline?: string | null
  status?: string
  /** `mastery` from 0 to 1. */
  concepts?: { name: string; mastery: number; dueAt?: number | null }[]
  lessonPlan?: string[]
}
