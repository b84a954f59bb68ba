/**
 * What stands in the window without being opened: the places of its layout, what floats above them, and the
 * pages that show one thing alone. Panels and dialogs have tables of their own.
 */
import type { ComponentType } from 'react'
import type { Place } from './openable.ts'
import { slot } from './slot.ts'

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
  canvas: ComponentType<CanvasProps>
  statusBar: Place
}

export const places: Partial<Places> = {}

/** What floats over the window, also over dialogs: approval cards, toasts, the drop overlay. Later ones lie above. */
export const overlays = slot<Place>()

/** Pages that show one thing alone, by the query parameter that asks for them (`?quickask=1`). */
export const pages: Record<string, Place | undefined> = {}
