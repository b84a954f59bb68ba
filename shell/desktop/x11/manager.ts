import { sleep } from '../../../common/time.ts'
import type { XServer } from './server.ts'

/** The window manager is waited for in steps, and no longer than the patience. */
const STEP = 5
const PATIENCE = 500
const TRIES = 3

/** WM_STATE: what the window manager says of a window. */
export const WITHDRAWN = 0
export const NORMAL = 1
export const ICONIC = 3

/** Who asks for a window to become the active one; a program's own wish may be refused. */
export const THE_PERSON = 2

export async function until(isDone: () => Promise<boolean>): Promise<void> {
  for (let waited = 0; waited < PATIENCE && !(await isDone()); waited += STEP) await sleep(STEP)
}

/** Asks again when it is lost at once: on a slow PC the program that had it before may still be taking it. */
export async function giveKeyboard(server: XServer, window: number): Promise<void> {
  const hasIt = async () => (await server.read(server.root, '_NET_ACTIVE_WINDOW'))[0] === window
  for (let tries = 0; tries < TRIES; tries++) {
    await server.tellManager(window, '_NET_ACTIVE_WINDOW', [THE_PERSON, 0, 0])
    await until(hasIt)
    if (await hasIt()) return
  }
}

/** The window may be gone by now, or out of view. */
export async function giveKeyboardBack(server: XServer, window: number): Promise<void> {
  const [[managed], [active]] = await Promise.all([
    server.read(window, 'WM_STATE').catch(() => []),
    server.read(server.root, '_NET_ACTIVE_WINDOW'),
  ])
  if (managed === NORMAL && active !== window) await giveKeyboard(server, window)
}
