import { setImmediate as nextTurn } from 'node:timers/promises'

/** How long a loop may hold the event loop. */
const SLICE = 8

/** For long loops: `await breathe()` in each round lets everybody else run in between. */
export function breather() {
  let since = performance.now()
  return async () => {
    if (performance.now() - since < SLICE) return
    await nextTurn()
    since = performance.now()
  }
}
