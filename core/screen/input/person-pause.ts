import { sleep } from '../../../common/time.ts'
import type { Screen } from '../screen.ts'

/** Milliseconds without a key or a movement of the mouse, after which the person has stopped for now. */
const PAUSE = 1000
const PATIENCE = 15_000
/** By so much our own last key may seem to have come later than it did. */
const INACCURACY = 100

/**
 * Waits until the person's hands rest: what they type would go into the window that a model brings to the front,
 * and its text among theirs. False when they work on.
 */
export async function personPauses(screen: Screen, signal: AbortSignal): Promise<boolean> {
  const deadline = Date.now() + PATIENCE
  while (Date.now() < deadline) {
    const idle = ((await screen.app.bridge.idleSeconds?.()) ?? Number.POSITIVE_INFINITY) * 1000
    if (idle >= PAUSE || Date.now() - idle <= screen.lastInput + INACCURACY) return true
    await sleep(PAUSE - idle, signal)
  }
  return false
}
