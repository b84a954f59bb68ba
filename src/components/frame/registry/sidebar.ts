/** The sections of the chat list between its controls and the chats, from top to bottom. */
import type { Place } from './entry.ts'

export const sidebarSections: Place[] = []
