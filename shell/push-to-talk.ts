import type { Shell } from './shell.ts'
import { openWindow, withWindow } from './window/main-window.ts'

const COMBINATION = 'CommandOrControl+Shift+Space'
const LONGEST = 15_000

/** One press anywhere starts listening in the main window; the next, or a quarter of a minute, ends it. */
export async function bindPushToTalk(shell: Shell): Promise<void> {
  if (!shell.desktop.bindShortcut) return
  let timer: NodeJS.Timeout | undefined

  const tell = (detail: object) => withWindow(shell, (window) => window.fire('push-to-talk', detail))
  // The page counts every press as start or stop, whichever is due: it must know the stop that is no press.
  const stop = (isTimeUp: boolean) => {
    clearTimeout(timer)
    timer = undefined
    tell({ action: 'stop', isTimeUp })
  }
  const press = async () => {
    if (timer) return stop(false)
    timer = setTimeout(stop, LONGEST, true)
    tell({ action: 'start' })
    await openWindow(shell)
  }

  const isBound = await shell.desktop.bindShortcut(COMBINATION, () => void press())
  // A quit gives back what is still being bound.
  if (isBound || shell.quitting) return
  console.warn('Push-to-talk hotkey Ctrl+Shift+Space is already taken; in-window hold still works')
}
