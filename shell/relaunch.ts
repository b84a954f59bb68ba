/** Restarts that the program makes by itself. */
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { noSandboxArgs } from './desktop/chromium/sandbox.ts'
import { releaseInstance } from './instance.ts'
import { ROOT } from './launch.ts'
import type { Shell } from './shell.ts'
import { isWindowActive } from './window/main-window.ts'

/** With hands off the keyboard and the mouse for so long, the person is away from a window in front. */
const AWAY_SECONDS = 120

/** Whether a restart would disturb neither work nor the person. */
export async function isIdleAndAway(shell: Shell): Promise<boolean> {
  const isAway = !isWindowActive(shell) || (await shell.desktop.idleSeconds()) >= AWAY_SECONDS
  const { chats, agents } = shell.core!
  return isAway && chats.active.size + agents.running + agents.queue.size === 0
}

/** When this process ends, another starts that does not take the keyboard. */
export function relaunchAtExit({ core }: Shell): void {
  core!.restarting = true
  // Started by npm, a copy would end with its parent.
  const { npm_lifecycle_event: _, ...env } = process.env
  const starter = env.APPIMAGE ? [env.APPIMAGE] : [process.execPath, join(ROOT, 'bin', 'brennic.mjs')]
  const [program, ...args] = [...starter, '--quiet', ...noSandboxArgs()]
  process.once('exit', () => {
    releaseInstance()
    spawn(program, args, { env, detached: true, stdio: 'ignore', windowsHide: true })
  })
}
