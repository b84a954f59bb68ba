/** How the program starts its next process: by the install's starter, which knows the newest version. */
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { IS_WIN } from '../core/system/platform.ts'
import { INSTALL } from './launch.ts'

function starterCommand(): string[] {
  const { APPIMAGE } = process.env
  return APPIMAGE ? [APPIMAGE] : [process.execPath, join(INSTALL, 'bin', 'brennic.mjs')]
}

/** In this very process, where the system can: a terminal or a service that runs it lives on. */
export function startInPlace(args: string[]): void {
  const command = [...starterCommand(), ...args]
  if (IS_WIN) startApart(args)
  else process.execve!(command[0], command)
}

/** In a process that outlives this one. */
export function startApart(args: string[]): void {
  // Started by npm, a copy would end with its parent.
  const { npm_lifecycle_event: _, ...env } = process.env
  const [program, ...starter] = starterCommand()
  spawn(program, [...starter, ...args], { env, detached: true, stdio: 'ignore', windowsHide: true })
}
