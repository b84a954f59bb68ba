/** On X11 keys go to whichever window is in front, and the person may bring another there at any time. */
import { activeWindow, type FrontWindow } from '../linux-windows.ts'
import type { Screen } from '../screen.ts'
import { hasPersonActed } from './person-pause.ts'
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

/** Where the last input ended, and whose it was: who names no window goes on there. */
export interface LastFront extends FrontWindow {
  caller: string
}

/** Fails when the person has gone on in another window since this caller's last input or look at the screen. */
export async function assertStillThere(screen: Screen, caller: string): Promise<void> {
  const { lastFront } = screen
  if (lastFront?.caller !== caller || !(await hasPersonActed(screen))) return
  const front = await activeWindow()
  if (front && front.id !== lastFront.id)
    throw new Error(
      `'${front.title}' is in front now, no longer '${lastFront.title}'. Name the window that is meant, or look at the screen first`,
    )
}

export async function keepFront(screen: Screen, caller: string, steps: InputStep[]): Promise<void> {
  const last = steps.findLast(({ op }) => op !== 'wait')
  // What a click or a Return opens or closes may take a moment.
  const isToChange = last?.op === 'text' ? last.text.endsWith('\n') : last && mayOpenWindow(last)
  const front = isToChange ? undefined : await activeWindow()
  screen.lastFront = front && { ...front, caller }
}

/** Whether what comes after this step may rightly go into another window. */
export function mayOpenWindow(step: InputStep): boolean {
  if (step.op === 'text') return step.text.includes('\n')
  return step.op === 'key' ? !STAYING.test(step.key.keysym) : step.op === 'button'
}
