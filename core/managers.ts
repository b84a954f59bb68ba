import type { App } from '../common/app.ts'
import type { FileMeta } from '../common/files.ts'
import type { CallerContext, ToolDefinition, ToolImage } from '../common/tools.ts'
import { ChatManager } from './chats/chat-manager.ts'
import { defaultOutboxHandler, Outbox } from './chats/outbox.ts'
import { GitHubAuth } from './code-host/github-auth.ts'
import { keepDashboardFresh } from './events/dashboard.ts'
import { EventHub } from './events/hub.ts'
import { UsageLedger } from './events/usage.ts'
import { Approvals } from './loop/approvals.ts'
import { HermesService } from './models/hermes.ts'
import { Models } from './models/models.ts'
import { OpenRouterAuth } from './models/openrouter-auth.ts'
import { ToolRegistry } from './tools/registry.ts'
import { savePrivateUpload, saveUpload } from './uploads/uploads.ts'

declare module '../common/app.ts' {
  interface App {
    /** Keeps a picture that a tool returned. */
    saveImage(image: ToolImage, name: string, context?: CallerContext): Promise<FileMeta>
  }
}

/** Makes every manager that the application has, in this order: a later one may count on those above it. */
export function addManagers(app: App, extraTools?: ToolDefinition[]): void {
  const onHost = !app.tenant
  app.events = new EventHub()
  keepDashboardFresh(app.events)
  app.usage = new UsageLedger(app.store, app.events)
  app.models = new Models(app)
  app.approvals = new Approvals(app)
  app.chats = new ChatManager(app)
  app.tools = new ToolRegistry(app, extraTools)
  app.openrouter = new OpenRouterAuth(app)
  app.github = new GitHubAuth(app)
  if (onHost) app.hermes = new HermesService(app)
  app.outbox = new Outbox(app)
  app.outbox.handler = defaultOutboxHandler(app)
  app.outbox.start()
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
