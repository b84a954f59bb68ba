import type { Shell } from '../shell.ts'
import { QuickAskWindow } from './window.ts'

/** Gives the core's Quick Ask its window and its global shortcut. */
export async function setupQuickAsk(shell: Shell): Promise<void> {
  const { desktop, launch } = shell
  if (!desktop.openWindow) return
  const manager = shell.core!.quickAsk
  const window = new QuickAskWindow(shell)
  shell.quickAsk = window
  if (desktop.bindShortcut) {
    manager.registerFn = (combination) => desktop.bindShortcut!(combination, window.toggle)
    manager.unregisterFn = (combination) => desktop.releaseShortcut(combination)
  }
  await manager.applyShortcut()
  // A restart for an update is no start to the person.
  if (manager.settings().openOnStartup && !launch.quiet) await window.show()
}
