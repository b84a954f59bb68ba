import type { Agent } from './agents/agent.ts'
import type { AgentChange } from './agents/events.ts'
import type { SwarmAction } from './agents/swarm.ts'
import type { ApprovalRequest } from './approvals.ts'
import type { ArtifactWithContent } from './artifacts.ts'
import type { BidState } from './bids.ts'
import type { BrowserState, TakeoverDiff, TraceEntry } from './browser.ts'
import type { ChatCanvas, ChatCanvasCard } from './canvas.ts'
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
import type { PostedReview, PullRequestRef, ReviewFinding } from './code-host.ts'
import type { CompareRun } from './compare.ts'
import type { McpStatus } from './connectors.ts'
import type { DocumentSummary } from './documents.ts'
import type { FileIndexStatus } from './file-index.ts'
import type { FileMeta } from './files.ts'
import type { FocusGroupState } from './focus-groups.ts'
import type { FolderRecord } from './folders.ts'
import type { GalleryAction } from './gallery/items.ts'
import type { InlineRun } from './inline.ts'
import type { LibraryStatus } from './knowledge.ts'
import type { MediaQueueSnapshot } from './media/jobs.ts'
import type { ModelDownload } from './models/local-models.ts'
import type { ModelRef, Usage } from './models/models.ts'
import type { OutboxItem } from './outbox.ts'
import type { PersonProfile } from './people/person.ts'
import type { PlaybookEntry } from './playbooks/playbook.ts'
import type { QuickAskState } from './quick-ask.ts'
import type { RecoveryCard } from './recovery.ts'
import type { ResearchState } from './research.ts'
import type { DueReminder, ScheduleRun } from './schedules/schedule.ts'
import type { Settings } from './settings.ts'
import type { SignupItem } from './signups.ts'
import type { Site } from './sites.ts'
import type { AppStatus } from './state.ts'
import type { Story } from './stories/story.ts'
import type { TaskRecord } from './tasks/task.ts'
import type { OpenUndo } from './tools.ts'
import type { TournamentState } from './tournaments.ts'
import type { TraySnapshot } from './tray.ts'
import type { UpdateState } from './updates.ts'
import type { UsageSnapshot } from './usage.ts'
import type { VaultImportReport } from './vault-import.ts'
import type { VerificationRun } from './verification.ts'
import type { WebLinkStatus } from './web-link.ts'
import type { NodeStatus, WorkflowEvent } from './workflows/workflow.ts'

/** Every event of the stream with its payload. `emit` and the interface's handlers are both checked against it. */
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
  'chat.bookmark': ServerEvents['bookmark.updated']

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
  /** Something that a model has changed can be taken back, or can no longer. */
  undo: OpenUndo & { isOpen: boolean; owner?: string }
  /** What was answered with 202 can be fetched from `/api/replies/<id>`. */
  reply: { id: string; owner?: string }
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
  /** A refusal has taught what a model cannot do, or it may be able to again. */
  'models.corrected': { id: string }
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

  /** An agent in its light form, sent again when it is picked up after a restart. */
  'agent.created': Agent
  'agent.part': { agentId: string; index: number; part: MessagePart }
  /** Sent only of an agent that somebody watches. `at` is the length of the part's text before this piece. */
  'agent.delta': { agentId: string; index: number; text: string; at: number }
  /** The end of what every other agent writes, sent every few seconds. */
  'agent.activity': { agentId: string; kind: 'text' | 'reasoning'; tail: string }
  /** A changed step, without its `result` unless somebody watches. */
  'agent.update': { agentId: string; index: number; patch: Record<string, unknown> }
  'agent.status': AgentChange & { agentId: string }
  'agent.removed': { agentId: string; owner?: string }
  'agent.checkpoint': {
    agentId: string
    checkpoint: Checkpoint
    checkpointCount: number
    used?: number
    limit?: number
    pct?: number
  }
  'swarm.steered': { swarmId: string; action: SwarmAction; note?: string; by: string; at: number }

  'file.annotated': { fileId: string; count: number }

  'artifact.created': { artifact: ArtifactWithContent }
  'artifact.updated': { artifact: ArtifactWithContent }

  bid: BidState

  'browser.state': BrowserState
  'browser.show': Record<string, never>
  /** The entry of a hand-back is shown, but not stored. */
  'browser.trace': { tabId: string; entry: TraceEntry }
  'browser.takeover': { tabId: string; takenOver: boolean; diff?: TakeoverDiff | null; note?: string }

  'canvas.updated': Omit<ChatCanvas, 'owner'>
  'canvas.card': { chatId: string } & (
    | { kind: 'created' | 'updated'; card: ChatCanvasCard }
    | { kind: 'deleted'; cardId: string }
  )

  'github.review.started': PullRequestRef
  /** Sent once for each finding, the gravest first. */
  'github.review.finding': PullRequestRef & { finding: ReviewFinding }
  'github.review.done': PullRequestRef & { reviewId: string; findings: number }
  'github.review.posted': PullRequestRef & PostedReview

  'compare.created': CompareRun
  /** `text` is the whole column so far, `delta` what is new in it. */
  'compare.part': {
    compareId: string
    id: string
    index: number
    delta: string
    text: string
    owner: string | null
  }
  /** A column has ended, or the person has voted. */
  'compare.status': CompareRun
  'compare.done': CompareRun

  /** Sent after every change of a connection, and after every probe. */
  'mcp.status': McpStatus

  'document.updated': DocumentSummary

  'fileindex.progress': FileIndexStatus
  /** A build has ended, and its list answers from now on. */
  'fileindex.ready': FileIndexStatus
  'fileindex.error': FileIndexStatus

  focusgroup: FocusGroupState

  /** All the folders of whoever changed one, with the changed one or the id of the deleted one. */
  folders: { folders: FolderRecord[]; owner: string | null; folder?: FolderRecord; deleted?: string }

  /** With `at`, a generation was starred, tagged, deleted or restored. */
  'gallery.updated': { id: string; action: GalleryAction } | { at: number }

  'inline.started': { id: string; preview: string }
  /** `text` is the whole answer so far. */
  'inline.delta': { id: string; text: string }
  'inline.done': Pick<InlineRun, 'id' | 'text' | 'chatId'>
  /** A popup that could not be opened has no run. */
  'inline.error': { id?: string; code: 'stopped' | 'failed' | 'popup_failed'; error: string }
  'inline.popup': { point: { x: number; y: number }; at: number }

  'library.updated': { id: string; owner?: string; fileCount?: number; chunkCount?: number }
  'library.indexing': { id: string; owner?: string; status: LibraryStatus }

  'media.jobs': MediaQueueSnapshot

  'media.edit': { chatId: string | null; jobId: string } & (
    | { status: 'done'; fileIds: string[]; parentFileId: string }
    | { status: 'failed'; error: string }
  )

  /** `id` is null when nobody is left to name: the person was forgotten, or only proposed. */
  'people.updated': { id: string | null; person?: PersonProfile | null }

  'playbooks.updated': { playbooks: PlaybookEntry[] }

  'projects.updated': { at: number }

  /** A template was made, changed or removed; a use is not announced. */
  'prompt-library.updated': { id: string }

  'quickask.state': QuickAskState

  research: ResearchState

  'schedule.created': { id: string; owner: string | null }
  'schedule.updated': { id: string; owner: string | null }
  'schedule.removed': { id: string; owner: string | null }
  'schedule.run': { id: string; owner: string | null; run: ScheduleRun }
  /** Everything that came due and that the owner has not seen yet. */
  'schedule.due': { owner: string | null; due: DueReminder[] }
  'calendar.changed': { owner: string | null }

  'screen.captured': { files: FileMeta[] }

  /** `count` is the number of chunks in the index. */
  'search.updated': { count: number }

  /** The whole queue, whoever owns its items. */
  'signup.updated': { items: SignupItem[] }

  'site.created': Site
  'site.updated': Site

  'story.update': Story

  /** The run's private chat has been closed, and nothing of it is to be seen any more. */
  'study.forgotten': { id: string; owner?: string | null }

  /** `tasks` is the owner's whole list after a change, and only the new ones after an extraction: read it anew. */
  'tasks.updated': { owner: string | null; chatId: string | null; task?: TaskRecord; tasks: TaskRecord[] }
  'tasks.extracted': { owner: string | null; chatId: string; count: number; tasks: TaskRecord[] }

  tournament: TournamentState

  'tray.update': TraySnapshot

  /** A track was made, changed, graded or removed. */
  'tutor.updated': { owner: string | null }

  'app.update': UpdateState

  'vault.import': VaultImportReport | { error: string }

  'verification.started': VerificationRun
  'verification.progress': VerificationRun
  /** A check has ended, was stopped or has failed. */
  'verification.done': VerificationRun

  weblink: WebLinkStatus

  /** A run begins or goes on. */
  'workflow.run': WorkflowEvent
  /** A node begins or has ended; `output` is only the beginning of a long one. */
  'workflow.node': WorkflowEvent & {
    nodeId: string
    nodeStatus: NodeStatus
    output?: string
    error?: string | null
  }
  'workflow.done': WorkflowEvent
}

export type EventName = keyof ServerEvents
export type ServerEvent = { [Name in EventName]: { type: Name; data: ServerEvents[Name] } }[EventName]
