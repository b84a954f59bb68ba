import type { Shell } from './shell.ts'
import { openWindow, withWindow } from './window/main-window.ts'

const COMBINATION = 'CommandOrControl+Shift+Space'
const LONGEST = 15_000

/** One press anywhere starts listening in the main window; the next, or a quarter of a minute, ends it. */
export async function bindPushToTalk(shell: Shell): Promise<void> {
  if (!shell.desktop.bindShortcut) return
  let timer: NodeJS.Timeout | undefined

  const tell = (action: string) => withWindow(shell, (window) => window.fire('push-to-talk', { action }))
  const stop = () => {
    clearTimeout(timer)
    timer = undefined
    tell('stop')
  }
  const press = async () => {
    if (timer) return stop()
    timer = setTimeout(stop, LONGEST)
    tell('start')
    await openWindow(shell)
  }

  if (await shell.desktop.bindShortcut(COMBINATION, () => void press())) return
  console.warn('Push-to-talk hotkey Ctrl+Shift+Space is already taken; in-window hold still works')
}
