/** On X11 keys go to whichever window is in front, and the person may bring another there at any time. */
import { activeWindow } from '../linux-windows.ts'
import type { InputStep } from './plan.ts'

/** Where the texts of one call go, as soon as it is known. */
export interface Target {
  window?: number
}

/** These keys stay in their window. Any other may open one, and so may a click, or a Return in a text. */
const STAYING = /^(Tab|Shift_L|Up|Down|Left|Right|Home|End|BackSpace|Delete)$/

/** Fails when another window has come to the front since the call's last key. `done` tells how far it is. */
export async function assertInFront(target: Target, done: string): Promise<void> {
  const front = await activeWindow()
  target.window ??= front?.id
  if (front && front.id !== target.window)
    throw new Error(`'${front.title}' came to the front. ${done} Look at the screen before you go on`)
}

/** Whether what comes after this step may rightly go into another window. */
export function mayOpenWindow(step: InputStep): boolean {
  if (step.op === 'text') return step.text.includes('\n')
  return step.op === 'key' ? !STAYING.test(step.key.keysym) : step.op === 'button'
}
