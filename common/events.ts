import type { ApprovalRequest } from './approvals.ts'
import type { ChatMeta, Checkpoint } from './chats/chats.ts'
import type {
  AnswerStatus,
  AssistantMessage,
  ChatMessage,
  ComingRetry,
  Feedback,
  MessageBookmark,
  MessagePart,
} from './chats/messages.ts'
import type { ModelDownload } from './models/local-models.ts'
import type { ModelRef, Usage } from './models/models.ts'
import type { OutboxItem } from './outbox.ts'
import type { RecoveryCard } from './recovery.ts'
import type { Settings } from './settings.ts'
import type { AppStatus } from './state.ts'
import type { UsageSnapshot } from './usage.ts'

/**
 * Every event of the stream with its payload. `emit` and the interface's handlers are both checked
 * against it. A feature adds its own from a file in `common/`:
 *
 *     declare module './events.ts' {
 *       interface ServerEvents {
 *         'agent.created': Agent
 *       }
 *     }
 */
export interface ServerEvents {
  'chat.message': { chatId: string; message: ChatMessage; meta?: ChatMeta }
  'chat.busy': { chatId: string; busy: boolean }
  'chat.meta': ChatMeta | null
  /** `private` is false once the chat has been saved to the history. */
  'chat.private': { chatId: string; private: boolean; owner?: string }
  'chat.deleted': { chatId: string; owner?: string }
  'chats.bulk': { metas: ChatMeta[]; deleted: string[]; owner?: string }
  'chat.reload': { chatId: string }
  /** A new answer came to nothing, and what it was to replace is back. `error` is absent when it was stopped. */
  'chat.restored': { chatId: string; error?: string }
  /** A new answer stands where another was, which can still be had back. `status` says how the new one ended. */
  'chat.replaced': { chatId: string; status: AnswerStatus }
  'chat.feedback': { chatId: string; msgId: string; feedback: Feedback | null; meta?: ChatMeta | null }
  'chat.structured': { chatId: string; msgId: string; partIndex: number; blockId: string; state: unknown }
  'chat.compacted': {
    chatId: string
    checkpoint: Checkpoint | null
    used?: number
    limit?: number
    pct?: number
    checkpointCount?: number
    undone?: boolean
  }
  'bookmark.updated': {
    chatId: string
    msgId: string
    bookmark: MessageBookmark | null
    owner?: string
  }

  'msg.part': { chatId: string; msgId: string; index: number; part: MessagePart }
  /** `at` is the length of the part's text before this piece. */
  'msg.delta': { chatId: string; msgId: string; index: number; text: string; at: number }
  'msg.update': { chatId: string; msgId: string; index: number; patch: Record<string, unknown> }
  'msg.retry': { chatId: string; msgId: string; retry: ComingRetry }
  'msg.done': {
    chatId: string
    msgId: string
    status: AnswerStatus
    error?: string | null
    usage?: Usage
    /** The sources, which are numbered only now. */
    sources?: AssistantMessage['sources']
    shortfall?: AssistantMessage['shortfall']
    endedAt: number
  }

  'approval.request': ApprovalRequest
  'approval.resolved': { id: string; decision: 'allow' | 'deny'; owner?: string }
  'recovery.explained': {
    recovery: RecoveryCard
    agentId?: string
    chatId?: string | null
    msgId?: string | null
    tool?: string | null
    partId?: string | null
    ref?: ModelRef
  }
  toast: {
    kind?: 'info' | 'ok' | 'good' | 'bad'
    text: string
    owner?: string | null
    /** The person must not miss this toast: it waits until the window is in view, and for those before it. */
    waits?: boolean
  }

  status: AppStatus
  settings: Settings
  secrets: Record<string, boolean>
  'auth.github': { stage: 'code' | 'done' | 'error'; code?: string; url?: string; error?: string }
  localmodels: {
    job?: ModelDownload
    jobs?: ModelDownload[]
    action?: 'deleted' | 'unloaded'
    name?: string
    model?: string
  }
  outbox: { items: OutboxItem[]; online: boolean }
  'dashboard.update': { type: string; at: number }

  /** The changed entries only, or everything after a reset. */
  usage: Partial<UsageSnapshot> & { reset?: boolean }
  'usage.budget': {
    type: 'cost' | 'tokens'
    threshold: 80 | 100
    pct: number
    spent: number
    budget: number
    month: string
  }
}

export type EventName = keyof ServerEvents
export type ServerEvent = { [Name in EventName]: { type: Name; data: ServerEvents[Name] } }[EventName]
