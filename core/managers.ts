import type { App } from '../common/app.ts'
import type { FileMeta } from '../common/files.ts'
import type { CallerContext, ToolDefinition, ToolImage } from '../common/tools.ts'
import { AgentManager } from './agents/agent-manager.ts'
import { closeTabsOfPrivateChats } from './browser/callers.ts'
import { BrowserTraceStore } from './browser/trace.ts'
import { ChatManager } from './chats/chat-manager.ts'
import { defaultOutboxHandler, Outbox } from './chats/outbox.ts'
import { GitHubAuth } from './code-host/github-auth.ts'
import { SavedReviews } from './code-host/saved-reviews.ts'
import { McpManager } from './connectors/mcp-manager.ts'
import { Decks } from './decks/decks.ts'
import { Documents } from './documents/documents.ts'
import { keepDashboardFresh } from './events/dashboard.ts'
import { EventHub } from './events/hub.ts'
import { UsageLedger } from './events/usage.ts'
import { createFanOuts } from './fan-out/fan-outs.ts'
import { Gallery } from './gallery/gallery.ts'
import { KnowledgeBase } from './knowledge/knowledge-base.ts'
import { Approvals } from './loop/approvals.ts'
import { MemoryService } from './memory/memory-service.ts'
import { HermesService } from './models/hermes.ts'
import { Models } from './models/models.ts'
import { OpenRouterAuth } from './models/openrouter-auth.ts'
import { PeopleStore } from './people/people-store.ts'
import { Playbooks } from './playbooks/playbooks.ts'
import { PromptLibrary } from './prompt-library/prompt-library.ts'
import { SearchIndex } from './search/search-index.ts'
import { announceDamage } from './store/damage.ts'
import { ToolRegistry } from './tools/registry.ts'
import { savePrivateUpload, saveUpload } from './uploads/uploads.ts'
import { addKeyImport } from './vaults/key-import.ts'
import { resolveVaultSecret } from './vaults/references.ts'

declare module '../common/app.ts' {
  interface App {
    /** Keeps a picture that a tool returned. */
    saveImage(image: ToolImage, name: string, context?: CallerContext): Promise<FileMeta>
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
  app.mcp = new McpManager(app)
  app.documents = new Documents(app, saveUpload)
  app.chats = new ChatManager(app)
  app.tools = new ToolRegistry(app, extraTools)
  app.agents = new AgentManager(app)
  if (onHost) app.fanOuts = createFanOuts(app)
  if (onHost) app.headlessJobs = new Map()
  app.openrouter = new OpenRouterAuth(app)
  app.github = new GitHubAuth(app)
  app.reviews = new SavedReviews(app)
  if (onHost) app.hermes = new HermesService(app)
  if (onHost) app.browserTrace = new BrowserTraceStore(app.store.dir)
  if (onHost) closeTabsOfPrivateChats(app)
  if (onHost) addKeyImport(app)
  if (onHost) app.resolveVaultSecret = (reference, scope) => resolveVaultSecret(app, reference, scope)
  app.outbox = new Outbox(app)
  app.outbox.handler = defaultOutboxHandler(app)
  app.outbox.start()
  app.decks = new Decks(app)
  app.memory = new MemoryService(app)
  app.people = new PeopleStore(app)
  app.knowledge = new KnowledgeBase(app)
  app.playbooks = new Playbooks(app)
  app.gallery = new Gallery(app)
  app.promptLibrary = new PromptLibrary(app)
  app.saveImage = (image, name, context) => saveImage(app, image, name, context)
}

async function saveImage(app: App, image: ToolImage, name: string, context?: CallerContext) {
  const { store } = app
  const bytes = Buffer.from(image.data, 'base64')
  const owner = (app.tenant && (context?.owner || app.approvals.ownerOf(context))) || undefined
  if (store.leavesNoTrace(context?.chatId)) {
    return savePrivateUpload(store, name, image.mime, bytes, owner)
  }
  const meta = await saveUpload(store, name, image.mime, bytes)
  if (owner) store.saveFileMeta(Object.assign(meta, { owner }))
  return meta
}
