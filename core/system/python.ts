import { existsSync } from 'node:fs'
import { runProgram, type ShellOptions, type ShellResult } from './platform.ts'

/** With this code our Python programs say that they lack the desktop's bindings. */
export const NO_BINDINGS = 69
const NOT_STARTED = -1
const SYSTEM_PYTHON = '/usr/bin/python3'

/**
 * Runs one of our Python programs; never fails. The first `python3` on a developer's search path is often one
 * of their own, which does not see the system's packages: then the system's gets its turn.
 */
export async function runPython(file: string, args: string[], options: ShellOptions): Promise<ShellResult> {
  const result = await runProgram('python3', [file, ...args], options)
  const isUnfit = result.code === NO_BINDINGS || result.code === NOT_STARTED
  return isUnfit && existsSync(SYSTEM_PYTHON) ? runProgram(SYSTEM_PYTHON, [file, ...args], options) : result
}
