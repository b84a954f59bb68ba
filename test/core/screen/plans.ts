import type { ScreenEntry } from '../../../core/screen/displays.ts'
import type { Action } from '../../../core/screen/input/actions.ts'
import { buildInputPlan } from '../../../core/screen/input/plan.ts'

/** A plain display on the left, and a larger, scaled one as the second. */
export const TWO_SCREENS: ScreenEntry[] = [
  { width: 1920, height: 1080, display: { x: -1920, y: 0, width: 1920, height: 1080, scaleFactor: 1 } },
  { width: 1920, height: 1080, display: { x: 0, y: 0, width: 2560, height: 1440, scaleFactor: 1.5 } },
]

export const planOf = (actions: Action[], { window = '', platform = 'linux' } = {}) =>
  buildInputPlan({ window, actions }, TWO_SCREENS, platform)

/** Ends a text in some language, or runs something, where it is not quoted soundly. */
export const HOSTILE = `it's ‘so’ ‚odd‛ "$(calc)" \`n\n'@\n\\'); é😀\u2028`
