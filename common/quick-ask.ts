import type { FileMeta } from './files.ts'
import { isRecord } from './records.ts'
import type { Settings } from './settings.ts'

export type QuickAskSettings = Settings['quickAsk']

interface ShortcutConflict {
  requested: string
  reason: 'unavailable'
  message: string
}

export interface QuickAskState extends QuickAskSettings {
  /** Quick Ask's window is on the screen. */
  open: boolean
  status: 'closed' | 'open' | 'streaming' | 'error'
  conflict: ShortcutConflict | null
  /** The combination in force: a fallback where the saved one is taken. */
  registered: string | null
  lastError: string | null
}

export interface RecentChat {
  id: string
  title: string
  updatedAt: number
}

export interface QuickAskInfo {
  settings: QuickAskSettings
  state: QuickAskState
  recentChats: RecentChat[]
}

export interface QuickAskSaved extends Pick<QuickAskState, 'conflict' | 'registered'> {
  settings: QuickAskSettings
}

export interface QuickQuestion {
  text?: unknown
  screenshotId?: string | null
  /** The chat that the question goes to; without one it starts a new chat. */
  chatId?: string | null
  timezone?: string
  owner?: string | null
}

export interface QuickScreenshot {
  screenshotId: string
  file: FileMeta
}

export const QUICKASK_PRIMARY = 'CommandOrControl+Shift+Space'
export const QUICKASK_FALLBACKS = ['CommandOrControl+Alt+Space', 'Alt+Space']
export const SCREENSHOT_NAME = 'quickask-screenshot.jpg'
export const MAX_RECENT_CHATS = 8
const MAX_DRAFT = 4000
const MAX_SHORTCUT = 80

const SPELLINGS = {
  CommandOrControl: ['cmd', 'command', 'ctrl', 'control', 'meta'],
  Alt: ['option', 'opt', 'alt'],
  Shift: ['shift'],
  Space: ['space'],
  Enter: ['enter', 'return'],
  Tab: ['tab'],
  Escape: ['esc', 'escape'],
  Super: ['super', 'win', 'windows'],
}

function keyName(piece: string): string {
  const known = Object.entries(SPELLINGS).find(([, spellings]) => spellings.includes(piece.toLowerCase()))
  return known?.[0] ?? (piece.length === 1 ? piece.toUpperCase() : piece)
}

/** Spells "ctrl + shift + k" as the desktop does; what is no combination at all becomes the default. */
export function normalizeShortcut(raw: unknown): string {
  const text = typeof raw === 'string' ? raw.replace(/\s/g, '') : ''
  const isCombination = text.length <= MAX_SHORTCUT && text.includes('+') && /^[a-z0-9+]+$/i.test(text)
  return isCombination ? text.split('+').map(keyName).join('+') : QUICKASK_PRIMARY
}

const isFilled = (value: unknown): value is string => typeof value === 'string' && value !== ''

export function normalizeQuickAsk(saved: unknown): QuickAskSettings {
  const { enabled, shortcut, openOnStartup, lastDraft, lastChatId, recentChatIds } = isRecord(saved)
    ? saved
    : {}
  return {
    enabled: enabled !== false,
    shortcut: normalizeShortcut(shortcut),
    openOnStartup: openOnStartup === true,
    lastDraft: typeof lastDraft === 'string' ? lastDraft.slice(0, MAX_DRAFT) : '',
    lastChatId: isFilled(lastChatId) ? lastChatId : null,
    recentChatIds: Array.isArray(recentChatIds)
      ? recentChatIds.filter(isFilled).slice(0, MAX_RECENT_CHATS)
      : [],
  }
}
