/**
 * What the bar across the top of the window holds, from start to end. To add something, write a component
 * without props and enter it. The buttons of panels and dialogs stand together, in frame/bar/Panels.tsx and
 * frame/bar/Tools.tsx.
 */
import type { Place } from './openable.ts'
import { slot } from './slot.ts'

export const topBar = slot<Place>()
