/**
 * Keys that hold in the whole window, in the order in which they are asked. Each handler sees what was
 * handled before it (`event.defaultPrevented`), and marks what it handles. A listener of one's own on `window`
 * would come at a random place in this order. Keys that run a command need no handler: see commands.ts.
 *
 * Escape has its owner already: see `useEscape` in components/widgets/layers.ts.
 */
import { slot } from './slot.ts'

export const windowKeys = slot<(event: KeyboardEvent) => void>()
