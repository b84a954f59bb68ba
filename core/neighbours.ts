import type { BrowserIdentity } from '../common/browser.ts'
import type { Chat } from '../common/chats/chats.ts'
import type { AssistantMessage } from '../common/chats/messages.ts'
import type { WebUser } from '../common/state.ts'

/**
 * What chats and routes call of managers that an application may lack. Whoever builds one of them declares
 * the member beside its class, and takes it out here.
 */
declare module '../common/app.ts' {
  interface App {
    /** Whom the browser can sign in as. Removing one calls `bridge.browser.clearIdentity`. */
    identities?: {
      list(scope: { owner: string | null }): BrowserIdentity[]
      get(idOrName: string): BrowserIdentity | undefined
    }
    /** The vault that several PCs share; `get` decrypts one entry. */
    brenvault?: { has(name: string): boolean; get(name: string): Promise<string> }
    /** The saved logins that an owner sees; without one, everybody's. */
    credentials?: {
      list(scope: { owner: string | null }): { entries: { id: string; service: string; label: string }[] }[]
      secret(reference: string, scope: { owner: string | null }): Promise<string>
    }
    /** `start` sets its timer going again after a pause for an update. */
    schedules?: { start(): unknown }
    projects?: Holder & { promptBlock(chat: Chat): string }
    tutor?: Holder & { forChat(chat: Chat): TutorTrack | null }
    folders?: Holder
    canvas?: { promptBlock(chatId: string): string }
    /** Finds to-dos in the last exchange. */
    extractTasks?(chat: Chat, answer: AssistantMessage): Promise<unknown>
    /** Starts the claim-by-claim check of an answer. */
    verifyAnswer?(which: { chatId: string; msgId: string; owner?: string }): Promise<{ id: string }>
    retryMedia?(chatId: string, messageId: string): unknown
  }
}

/** Keeps things that a chat can belong to. */
interface Holder {
  /** Fails where there is no such thing for this person. */
  assertVisible(id: string, who?: WebUser): unknown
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
