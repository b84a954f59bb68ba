import { isQuiet } from './launch.ts'
import type { Shell } from './shell.ts'
import { openWindow } from './window/main-window.ts'

/** The program was started once more, with these arguments; that copy has ended. */
export async function secondStart(shell: Shell, args: string[]): Promise<void> {
  if (!isQuiet(args)) return openWindow(shell)
  const { window } = shell
  if (window?.state.hidden) await window.show({ focus: false })
}
