/**
 * The sections of the chat list between its controls and the chats, from top to bottom. To add one, write a
 * component without props and enter it. The arrow keys find its `row` buttons by themselves.
 */
import type { Place } from './openable.ts'
import { slot } from './slot.ts'

export const sidebarSections = slot<Place>()

/** The same at the very top, above "New chat". */
export const sidebarTop = slot<Place>()
