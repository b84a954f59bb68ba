/** What the browser panel's start view shows under its open sessions: components without props. */
import type { Place } from './openable.ts'
import { slot } from './slot.ts'

export const browserStartSections = slot<Place>()
