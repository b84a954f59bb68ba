/**
 * What stands in the window without being opened: the places of its layout, what floats above them, and the
 * pages that show one thing alone. Panels and dialogs have registries of their own.
 */
import type { ComponentType } from 'react'
import { ChatView } from '../../chat/ChatView.tsx'
import { SelectionBookmark } from '../../chat/SelectionBookmark.tsx'
import { SplitView } from '../../chat/SplitView.tsx'
import { Sidebar } from '../../sidebar/Sidebar.tsx'
import { ApprovalCards } from '../approvals/ApprovalCards.tsx'
import { SkipLinks } from '../shortcuts/SkipLinks.tsx'
import { StatusBar } from '../status/StatusBar.tsx'
import { ToastHost } from '../Toast.tsx'
import type { Place } from './entry.ts'

export interface CanvasProps {
  chatId: string
  onClose(): void
}

interface Places {
  /** Skip links: first in the tab order. */
  first: Place
  sidebar: Place
  /** The open chat, or a new one. */
  chat: Place
  /** Two chats side by side. */
  split: Place
  /** The board beside the open chat; its tab appears with it. */
  canvas?: ComponentType<CanvasProps>
  statusBar: Place
}

export const places: Places = {
  first: SkipLinks,
  sidebar: Sidebar,
  chat: ChatView,
  split: SplitView,
  statusBar: StatusBar,
}

/** What floats over the window, also over dialogs: approval cards, toasts, the drop overlay. Later ones lie above. */
export const overlays: Place[] = [SelectionBookmark, ApprovalCards, ToastHost]

/** Pages that show one thing alone, by the query parameter that asks for them (`?quickask=1`). */
export const pages: Record<string, Place | undefined> = {}
