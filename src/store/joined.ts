import { api } from '../api/client.ts'
import { keepSame } from './lists.ts'
import type { AppState, Patch, SetState } from './state.ts'

/**
 * For a load that many may ask for at once: one is under way and at most one waits, which then sees
 * everything that happened meanwhile.
 */
export function joined(load: () => Promise<void>): () => Promise<void> {
  let running: Promise<void> | undefined
  let waiting: Promise<void> | undefined
  function start(): Promise<void> {
    running = load().finally(() => {
      running = undefined
    })
    return running
  }
  return () => {
    if (waiting) return waiting
    if (!running) return start()
    waiting = running
      .catch(() => {})
      .then(() => {
        waiting = undefined
        return start()
      })
    return waiting
  }
}

/** A load in the background: it never fails, and the list then stays as it was. */
export const refresher = (load: () => Promise<void>) => joined(() => load().catch(() => {}))

/** Loads a list whose field and route have the same name. `also` changes with it. */
export const listRefresher = (set: SetState, name: keyof AppState, also?: Patch) =>
  refresher(async () => {
    const reply = await api(`/api/${name}`)
    set((state) => ({ [name]: keepSame(state[name], reply[name]), ...also }))
  })
