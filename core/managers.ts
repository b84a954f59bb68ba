import type { Server } from 'node:http'
import type { App } from '../common/app.ts'
import type { Chat } from '../common/chats/chats.ts'
import type { AssistantMessage } from '../common/chats/messages.ts'
import type { FileMeta } from '../common/files.ts'
import type { AppStatus } from '../common/state.ts'
import type { TaskRecord } from '../common/tasks/task.ts'
import type { CallerContext, ToolDefinition, ToolImage } from '../common/tools.ts'
import type { VaultImportReport } from '../common/vault-import.ts'
import { AgentManager } from './agents/agent-manager.ts'
import type { RequestHandler } from './api/handler.ts'
import { AppLinks } from './app-links/app-links.ts'
import { Artifacts } from './artifacts/artifacts.ts'
import { createBids } from './bids/bids.ts'
import type { Bids } from './bids/run.ts'
import type { Bridge } from './bridge.ts'
import { closeTabsOfPrivateChats } from './browser/callers.ts'
import { Identities } from './browser/identities.ts'
import { BrowserTraceStore } from './browser/trace.ts'
import { CanvasManager } from './canvas/canvas-manager.ts'
import { ChatManager } from './chats/chat-manager.ts'
import { defaultOutboxHandler, Outbox } from './chats/outbox.ts'
import { GitHubAuth } from './code-host/github-auth.ts'
import { SavedReviews } from './code-host/saved-reviews.ts'
import { CompareManager } from './compare/compare-manager.ts'
import { McpManager } from './connectors/mcp-manager.ts'
import { Decks } from './decks/decks.ts'
import { Documents } from './documents/documents.ts'
import { keepDashboardFresh } from './events/dashboard.ts'
import { EventHub } from './events/hub.ts'
import { createFanOuts } from './fan-out/fan-outs.ts'
import type { FanOuts } from './fan-out/run.ts'
import { FileIndex } from './file-index/file-index.ts'
import { createFocusGroups } from './focus-groups/focus-groups.ts'
import type { FocusGroups } from './focus-groups/run.ts'
import { Folders } from './folders/folders.ts'
import { Gallery } from './gallery/gallery.ts'
import type { HeadlessJob } from './headless/jobs.ts'
import { InlineRuns } from './inline/inline-runs.ts'
import { KnowledgeBase } from './knowledge/knowledge-base.ts'
import { Approvals } from './loop/approvals.ts'
import { Undos } from './loop/undos.ts'
import { retryDirectMedia } from './media/direct.ts'
import { MediaJobs } from './media/media-jobs.ts'
import { MediaRequests } from './media/media-requests.ts'
import { MemoryService } from './memory/memory-service.ts'
import { HermesService } from './models/hermes.ts'
import { Models } from './models/models.ts'
import { OpenRouterAuth } from './models/openrouter-auth.ts'
import { PeopleStore } from './people/people-store.ts'
import { Playbooks } from './playbooks/playbooks.ts'
import { Projects } from './projects/projects.ts'
import { PromptLibrary } from './prompt-library/prompt-library.ts'
import { QuickAskManager } from './quick-ask/quick-ask-manager.ts'
import { createResearch } from './research/research.ts'
import type { ResearchRuns } from './research/run.ts'
import { ScheduleManager } from './schedules/schedule-manager.ts'
import { Screen } from './screen/screen.ts'
import { SearchIndex } from './search/search-index.ts'
import { SignupQueue } from './signups/signup-queue.ts'
import { SiteManager } from './sites/site-manager.ts'
import { Starters } from './starters/starters.ts'
import { announceDamage } from './store/damage.ts'
import type { Store } from './store/store.ts'
import { StoryManager } from './stories/story-manager.ts'
import type { Live } from './studies/run.ts'
import type { StudyRuns } from './studies/study-runs.ts'
import { extractTasks } from './tasks/extract.ts'
import { TaskStore } from './tasks/task-store.ts'
import { ToolRegistry } from './tools/registry.ts'
import type { Tournaments } from './tournaments/run.ts'
import { createTournaments } from './tournaments/tournaments.ts'
import { Notifier } from './tray/notifier.ts'
import { TutorManager } from './tutor/tutor-manager.ts'
import { savePrivateUpload, saveUpload } from './uploads/uploads.ts'
import { UsageLedger } from './usage/ledger.ts'
import { Brenvault } from './vaults/brenvault.ts'
import { CredentialVault } from './vaults/credential-vault.ts'
import { addKeyImport, type ImportOptions } from './vaults/key-import.ts'
import { resolveVaultSecret, type Scope } from './vaults/references.ts'
import type { Verification } from './verification/run.ts'
import { createVerifications, verifyAnswer, type WhichAnswer } from './verification/verifications.ts'
import type { WebLink } from './web-link/web-link.ts'
import { WorkflowManager } from './workflows/workflow-manager.ts'

declare module '../common/app.ts' {
  interface App {
    store: Store
    bridge: Bridge
    handle: RequestHandler
    /** The folder of the built interface; none while a development server serves it. */
    distDir?: string
    dev: boolean
    port: number
    /** The launch token. Whoever holds it holds this PC: it never leaves the program. */
    token: string
    baseUrl: string
    /** Makes this PC present: interrupted work goes on. A second call does nothing. */
    startPresence(): void
    /** Saves all work for the next start. Nothing may follow but the end of the process. */
    shutdown(): Promise<void>
    /** Work is paused for an update, or the program quits: nothing new starts. */
    restarting?: boolean
    /** When somebody last did more in a page than look. */
    usedAt?: number
    /** Where exports go instead of the Downloads folder. */
    downloadsDir?: string

    search: SearchIndex
    events: EventHub
    usage: UsageLedger
    models: Models
    approvals: Approvals
    undos: Undos
    mcp: McpManager
    documents: Documents
    chats: ChatManager
    stories: StoryManager
    tools: ToolRegistry
    agents: AgentManager
    bids: Bids
    research: ResearchRuns
    verifications: StudyRuns<Verification>
    compare: CompareManager
    workflows: WorkflowManager
    openrouter: OpenRouterAuth
    github: GitHubAuth
    reviews: SavedReviews
    outbox: Outbox
    screen: Screen
    decks: Decks
    sites: SiteManager
    canvas: CanvasManager
    artifacts: Artifacts
    memory: MemoryService
    people: PeopleStore
    knowledge: KnowledgeBase
    folders: Folders
    projects: Projects
    starters: Starters
    playbooks: Playbooks
    gallery: Gallery
    promptLibrary: PromptLibrary
    tasks: TaskStore
    tutor: TutorManager
    quickAsk: QuickAskManager
    inline: InlineRuns
    schedules: ScheduleManager

    /** Asks every service whether it answers; never fails. */
    status(): Promise<AppStatus>
    /** Keeps a picture that a tool returned. */
    saveImage(image: ToolImage, name: string, context?: CallerContext): Promise<FileMeta>
    /** Suggests the to-dos of the last exchange. */
    extractTasks(chat: Chat, answer: AssistantMessage): Promise<TaskRecord[]>
    /** Starts the check of an answer and returns at once, or gives the check of it that is under way. */
    verifyAnswer(which: WhichAnswer): Live<Verification>
    /** When each retry was claimed, by its one-time key and its place. */
    _recoverySeen?: Map<string, number>

    // In an organisation only.
    tenant?: { id: string; name: string }
    /** The host's application, which holds what a whole organisation shares. */
    host?: App
    /** The host's key of the model router, for free models only; it never leaves this process. */
    hostOpenRouterKey?(): string

    // On the host only: an organisation reaches nothing of this PC.
    fanOuts?: FanOuts
    tournaments?: Tournaments
    focusGroups?: FocusGroups
    hermes?: HermesService
    browserTrace?: BrowserTraceStore
    identities?: Identities
    brenvault?: Brenvault
    credentials?: CredentialVault
    signups?: SignupQueue
    appLinks?: AppLinks
    fileIndex?: FileIndex
    notifier?: Notifier
    mediaJobs?: MediaJobs
    mediaRequests?: MediaRequests
    /** Only in memory. */
    headlessJobs?: Map<string, HeadlessJob>
    /** From the moment at which this PC is present. */
    webLink?: WebLink
    /** The organisations by id, each built at its first use and kept until the program ends. */
    webTenants?: Map<string, App>
    /**
     * The listener of web mode, while it runs. It knows whether anybody but this one has a window open in an organisation
     * that uses that key of the router.
     */
    web?: {
      server: Server
      port: number
      requestedPort: number
      othersAreHere(key: string, but?: string | null): boolean
    } | null
    /** Starts, stops or moves web mode as the setting `web` says. Fails when its port cannot be had. */
    syncWeb?(): Promise<void>
    /** For a quit: drops every connection, and lets nobody in again. */
    closeWeb?(): Promise<void>
    /** Try Again of a Direct to media reply. */
    retryMedia?(chatId: string, messageId: string): unknown
    /** Fills in the service keys from the organisation's vault. */
    importVault?(options?: ImportOptions): Promise<VaultImportReport>
    /** Called whenever the organisation's connector has connected. */
    onDaduvConnected?(): void
    /** The value goes to the caller alone: into no message, event or log. */
    resolveVaultSecret?(reference: string, scope?: Scope): Promise<string>
  }
}

/** Makes every manager that the application has, in this order: a later one may count on those above it. */
export function addManagers(app: App, extraTools?: ToolDefinition[]): void {
  const onHost = !app.tenant
  app.search = new SearchIndex(app)
  app.events = new EventHub()
  keepDashboardFresh(app.events)
  announceDamage(app)
  app.usage = new UsageLedger(app.store, app.events)
  app.models = new Models(app)
  app.approvals = new Approvals(app)
  app.undos = new Undos(app)
  app.mcp = new McpManager(app)
  app.documents = new Documents(app, { saveUpload, savePrivateUpload })
  app.chats = new ChatManager(app)
  app.stories = new StoryManager(app)
  app.tools = new ToolRegistry(app, extraTools)
  app.agents = new AgentManager(app)
  if (onHost) app.fanOuts = createFanOuts(app)
  if (onHost) app.tournaments = createTournaments(app)
  if (onHost) app.focusGroups = createFocusGroups(app)
  app.bids = createBids(app)
  app.research = createResearch(app)
  app.verifications = createVerifications(app)
  app.verifyAnswer = (which) => verifyAnswer(app, which)
  app.compare = new CompareManager(app)
  app.workflows = new WorkflowManager(app)
  if (onHost) app.headlessJobs = new Map()
  app.openrouter = new OpenRouterAuth(app)
  app.github = new GitHubAuth(app)
  app.reviews = new SavedReviews(app)
  if (onHost) app.hermes = new HermesService(app)
  if (onHost) app.browserTrace = new BrowserTraceStore(app.store.dir)
  if (onHost) closeTabsOfPrivateChats(app)
  if (onHost) app.identities = new Identities(app)
  if (onHost) app.brenvault = new Brenvault(app)
  if (onHost) app.credentials = new CredentialVault(app)
  if (onHost) app.signups = new SignupQueue(app)
  if (onHost) app.appLinks = new AppLinks(app)
  if (onHost) addKeyImport(app)
  if (onHost) app.resolveVaultSecret = (reference, scope) => resolveVaultSecret(app, reference, scope)
  app.outbox = new Outbox(app)
  app.outbox.handler = defaultOutboxHandler(app)
  app.outbox.start()
  app.screen = new Screen(app)
  app.decks = new Decks(app)
  app.sites = new SiteManager(app)
  app.canvas = new CanvasManager(app)
  app.artifacts = new Artifacts(app)
  app.memory = new MemoryService(app)
  app.people = new PeopleStore(app)
  app.knowledge = new KnowledgeBase(app)
  app.folders = new Folders(app)
  app.projects = new Projects(app)
  app.starters = new Starters(app)
  app.playbooks = new Playbooks(app)
  app.gallery = new Gallery(app)
  app.promptLibrary = new PromptLibrary(app)
  app.tasks = new TaskStore(app)
  app.extractTasks = (chat, answer) => extractTasks(app, chat, answer)
  app.tutor = new TutorManager(app)
  if (onHost) app.fileIndex = new FileIndex(app)
  app.quickAsk = new QuickAskManager(app)
  app.inline = new InlineRuns(app)
  if (onHost) app.notifier = new Notifier(app)
  app.schedules = new ScheduleManager(app)
  if (onHost) app.mediaJobs = new MediaJobs(app)
  if (onHost) app.mediaRequests = new MediaRequests(app)
  if (onHost) app.retryMedia = (chatId, messageId) => retryDirectMedia(app, chatId, messageId)
  app.saveImage = (image, name, context) => saveImage(app, image, name, context)
}

async function saveImage(app: App, image: ToolImage, name: string, context?: CallerContext) {
  const { store } = app
  const bytes = Buffer.from(image.data, 'base64')
  const owner = (app.tenant && (context?.owner || app.approvals.ownerOf(context))) || undefined
  const chatId = context?.chatId ?? ''
  if (store.leavesNoTrace(chatId)) {
    const isOpen = store.privateChats.has(chatId)
    const meta = await savePrivateUpload(store, name, image.mime, bytes, owner)
    // What an agent sees is named nowhere in its chat.
    if (isOpen) store.attachToPrivateChat(meta.id, chatId)
    return meta
  }
  const meta = await saveUpload(store, name, image.mime, bytes)
  if (owner) store.saveFileMeta(Object.assign(meta, { owner }))
  return meta
}
