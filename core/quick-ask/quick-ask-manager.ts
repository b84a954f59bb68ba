import type { App } from '../../common/app.ts'
import { Limiter } from '../../common/limits.ts'
import {
  MAX_RECENT_CHATS,
  normalizeQuickAsk,
  type QuickAskSaved,
  type QuickAskSettings,
  type QuickAskState,
  type QuickQuestion,
  type QuickScreenshot,
  type RecentChat,
} from '../../common/quick-ask.ts'
import { NEW_CHAT } from '../chats/queue.ts'
import { ask, capture } from './ask.ts'
import { saveSettings } from './settings.ts'
import { applyShortcut } from './shortcut.ts'

/** What one person typed and asked last. */
type Personal = Pick<QuickAskSettings, 'lastDraft' | 'lastChatId' | 'recentChatIds'>

const NOTHING_YET: Personal = { lastDraft: '', lastChatId: null, recentChatIds: [] }

/** All of Quick Ask but its window: the settings, the global shortcut, and the way of a question into a chat. */
export class QuickAskManager {
  app: App
  isOpen = false
  status: QuickAskState['status'] = 'closed'
  conflict: QuickAskState['conflict'] = null
  registered: string | null = null
  lastError: string | null = null
  /** Lent by the desktop program, where it has global shortcuts. False when the combination cannot be had. */
  registerFn?: (combination: string) => Promise<boolean>
  unregisterFn?: (combination: string) => void
  /** Two changes of the shortcut at once would each leave a combination bound. */
  shortcutChanges = new Limiter(1)
  /** By member of the organisation. Not in the settings: all members receive those. */
  personal = new Map<string, Personal>()

  constructor(app: App) {
    this.app = app
  }

  settings(member?: string): QuickAskSettings {
    const saved = normalizeQuickAsk(this.app.store.settings.quickAsk)
    return member ? { ...saved, ...(this.personal.get(member) ?? NOTHING_YET) } : saved
  }

  getState(member?: string): QuickAskState {
    const { isOpen: open, status, registered } = this
    // A member has no desktop shortcut that could be mended, and the last error may be a colleague's.
    const { conflict, lastError } = member ? { conflict: null, lastError: null } : this
    return { ...this.settings(member), open, status, conflict, registered, lastError }
  }

  /** Quick Ask's window has come on the screen. */
  open(): void {
    this.isOpen = true
    this.announce('open')
  }

  close(): void {
    this.isOpen = false
    this.announce('closed')
  }

  announce(status = this.status): void {
    this.status = status
    this.app.events.emit('quickask.state', this.getState())
  }

  /** Whether Quick Ask lies above all other windows with this chat's answer in it. */
  shows(chatId: string | null | undefined): boolean {
    return this.isOpen && !!chatId && this.settings().lastChatId === chatId
  }

  /** The chats that were asked in last, then the rest of the chat list. */
  recentChats(member?: string): RecentChat[] {
    const { recentChatIds, lastChatId } = this.settings(member)
    const listed = this.app.store.listChats().filter(({ owner }) => !member || owner === member)
    const asked = [...recentChatIds, lastChatId].flatMap((id) => listed.find((chat) => chat.id === id) ?? [])
    return [...new Set([...asked, ...listed])]
      .slice(0, MAX_RECENT_CHATS)
      .map(({ id, title, updatedAt }) => ({ id, title: title || NEW_CHAT, updatedAt: updatedAt || 0 }))
  }

  /** Binds the saved shortcut or a fallback, or releases it while Quick Ask is off. Never fails. */
  async applyShortcut(): Promise<void> {
    await this.shortcutChanges.run(() => applyShortcut(this))
    this.announce()
  }

  /** Takes what is of the right kind out of a patch; a shortcut that cannot be had is not kept. */
  saveSettings(patch: Record<string, unknown>, member?: string): Promise<QuickAskSaved> {
    return this.shortcutChanges.run(() => saveSettings(this, patch, member))
  }

  /** Returns when the question is stored; its answer comes as any chat's does. */
  ask(question: QuickQuestion): { chatId: string; ok: true } {
    return ask(this, question)
  }

  /** Stores a picture of the first display. */
  capture(): Promise<QuickScreenshot> {
    return capture(this.app)
  }
}
