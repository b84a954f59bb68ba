import { NO_KEYS_ON_MAC } from '../core/system/mac-permission.ts'
import { IS_MAC } from '../core/system/platform.ts'
import type { Shell } from './shell.ts'
import { openWindow, withWindow } from './window/main-window.ts'

const COMBINATION = 'CommandOrControl+Shift+Space'

/** A press anywhere starts listening in the main window, and the next one ends it. The page knows which is due. */
export async function bindPushToTalk(shell: Shell): Promise<void> {
  if (!shell.desktop.bindShortcut) return
  const press = () => {
    withWindow(shell, (window) => window.fire('push-to-talk', {}))
    return openWindow(shell)
  }
  const isBound = await shell.desktop.bindShortcut(COMBINATION, () => void press())
  // A quit gives back what is still being bound.
  if (isBound || shell.quitting) return
  const reason = IS_MAC ? NO_KEYS_ON_MAC : 'Push-to-talk hotkey Ctrl+Shift+Space is already taken'
  console.warn(`${reason}; in-window hold still works`)
}
