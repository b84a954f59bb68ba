/**
 * The sections of the chat list between its controls and the chats, from top to bottom. To add one, write a
 * component without props and enter it here. The arrow keys find its `row` buttons by themselves.
 */
import type { Place } from './entry.ts'

export const sidebarSections: Place[] = []
