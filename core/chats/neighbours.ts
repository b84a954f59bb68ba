import type { Chat } from '../../common/chats.ts'
import type { AssistantMessage, LibrarySource, MessagePart } from '../../common/messages.ts'

/** What the conversations call of managers that an application may lack. */
declare module '../../common/app.ts' {
  interface App {
    agents?: AgentService
    knowledge?: {
      retrieveForChat(
        chat: Chat,
        userText: string,
      ): Promise<{ block: string; sources: LibrarySource[] }> | { block: string; sources: LibrarySource[] }
    }
    projects?: { promptBlock(chat: Chat): string }
    people?: { promptBlock(text: string, scope: { owner: string | null }): string }
    tutor?: { forChat(chat: Chat): TutorTrack | null }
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

export interface AgentService {
  /** The live records, by their ids. */
  agents: Map<string, AgentRecord>
  get(id: string): AgentRecord | undefined
  spawn(options: Record<string, unknown>): AgentRecord | Promise<AgentRecord>
  message(id: string, text: string): unknown
  wait(ids: string[], timeoutMs: number, signal?: AbortSignal): Promise<unknown>
  report(agent: AgentRecord, max?: number): string
  list(): AgentRecord[]
}

export interface AgentRecord {
  id: string
  status?: string
  owner?: string | null
  swarmId?: string | null
  parts?: MessagePart[]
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
