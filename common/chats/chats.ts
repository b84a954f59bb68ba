import type { ModelRef } from '../models/models.ts'
import type { ChatMessage, MessageBookmark, UserMessage } from './messages.ts'

export interface CheckpointSummary {
  goal: string
  decisions: string[]
  files: string[]
  toolFindings: string[]
  openTasks: string[]
  preferences: string[]
  mustPreserve: string[]
}

/** Earlier turns of a conversation, put into a summary. */
export interface Checkpoint {
  id: string
  at: number
  /** Chats: the last message that the summary covers. */
  throughMsgId: string | null
  throughIndex: number
  summary: CheckpointSummary
  summaryText: string
  tokenEstimate: number
  tokensBefore: number
  tokensAfter: number
  model: string
}

/** Copy of a chat's latest checkpoint, in the form that older files have. */
export interface Compaction {
  summaryText: string
  summaryJson: CheckpointSummary
  coversUntilMessageId: string | null
  coversUntilIndex: number
  createdAt: number
  model: string
  tokensBefore: number
  tokensAfter: number
  version: 1
}

/** The end of a chat that a new answer has taken the place of. */
interface ReplacedMessages {
  at: number
  messages: ChatMessage[]
  /** The message that they answered, as it was before the person changed it. */
  question?: UserMessage
  /** What they had taken the place of themselves. */
  earlier?: ReplacedMessages
}

/** What a chat's file and lists of chats have in common. */
interface ChatFacts {
  id: string
  title: string
  createdAt: number
  updatedAt: number
  pinned: boolean
  model: ModelRef
  projectId: string | null
  tutorId: string | null
  personaId: string | null
  /** The language of the replies; null follows the settings. */
  language: string | null
  folderId: string | null
  tags: string[]
  archived: boolean
  archivedAt: number | null
  /** The web user who owns the chat; absent for the host's. */
  owner?: string
}

/** One chat, as its file holds it. */
export interface Chat extends ChatFacts {
  messages: ChatMessage[]
  /** What the newest answer takes the place of: it comes back when nothing came of that one, or when the person asks. */
  replaced?: ReplacedMessages
  /** A private chat lives in memory only. */
  private?: boolean
  parentChatId?: string | null
  forkedFromMessageId?: string | null
  forkedAt?: number | null
  /** A model has written the title. */
  titled?: boolean
  checkpoints?: Checkpoint[]
  compaction?: Compaction | null
  /** A note that waits for the next answer, which it asks to be better. */
  pendingFeedbackNote?: string
  libraryIds?: string[]
}

/** A chat's entry in the index, in lists and in `chat.meta`. */
export interface ChatMeta extends ChatFacts {
  /** When something was last said in the chat: by this, lists are in order. */
  saidAt?: number
  /** Number of messages. */
  count: number
  preview: string
  parentChatId: string | null
  forkedFromMessageId: string | null
  forkedAt: number | null
  bookmarkCount: number
  pinnedCount: number
  /** Present while the last answer is interrupted. */
  status?: 'interrupted'
}

/** When something was last said in a chat, also for entries that an older version has written. */
export const saidAt = (chat: Pick<ChatMeta, 'saidAt' | 'updatedAt'>): number => chat.saidAt ?? chat.updatedAt

/** A saved message, as lists show it. */
export interface BookmarkRow {
  chatId: string
  chatTitle: string
  msgId: string
  role: ChatMessage['role']
  text: string
  snippet: string
  bookmark: MessageBookmark
  owner: string | null
}

/** How full a conversation's context window is. */
export interface ContextEstimate {
  used: number
  limit: number
  pct: number
  checkpointCount: number
  checkpoints: Checkpoint[]
  /** Why the oldest turns could not be summed up, until it succeeds. */
  failedSummary?: string
}
