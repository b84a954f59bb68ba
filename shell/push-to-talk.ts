import type { Shell } from './shell.ts'
import { openWindow } from './window/main-window.ts'

const COMBINATION = 'CommandOrControl+Shift+Space'
const LONGEST = 15_000

/** One press anywhere starts listening in the main window; the next, or a quarter of a minute, ends it. */
export async function bindPushToTalk(shell: Shell): Promise<void> {
  let timer: NodeJS.Timeout | undefined

  const stop = () => {
    clearTimeout(timer)
    timer = undefined
    shell.window?.fire('push-to-talk', { action: 'stop' })
  }
  const press = async () => {
    if (timer) return stop()
    timer = setTimeout(stop, LONGEST)
    await openWindow(shell)
    shell.window?.fire('push-to-talk', { action: 'start' })
  }

  if (await shell.desktop.bindShortcut(COMBINATION, () => void press())) return
  console.warn('Push-to-talk hotkey Ctrl+Shift+Space is already taken; in-window hold still works')
}
