import { readFileSync, readlinkSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { sleep } from '../../../common/time.ts'
import { childEnv, IS_MAC, IS_WIN, isAlive, runProgram } from '../../../core/system/platform.ts'

/** How long an engine may take to write its profile when it ends. */
export const END_PATIENCE = 3000
const STEP = 50

/**
 * Ends the engine that still has a profile: one that lost its program, or one that an icon of the system has started
 * without it. A new engine would hand its windows to that one, or refuse to start.
 */
export async function leaveProfile(profile: string): Promise<void> {
  const lock = join(profile, 'SingletonLock')
  const pid = await holderOf(lock, profile)
  if (pid) {
    endProcess(pid, 'SIGTERM')
    for (let waited = 0; waited < END_PATIENCE && isAlive(pid); waited += STEP) await sleep(STEP)
    endProcess(pid, 'SIGKILL')
  }
  // It would also be in the way once the computer has another name.
  rmSync(lock, { force: true })
}

/** The lock is a link to the name of the computer and the number of the process. */
async function holderOf(lock: string, profile: string): Promise<number | undefined> {
  try {
    const pid = readlinkSync(lock).split('-').at(-1)!
    const command = IS_MAC
      ? (await runProgram('ps', ['-ww', '-o', 'command=', '-p', pid])).out
      : readFileSync(`/proc/${pid}/cmdline`, 'utf8')
    if (command.includes(profile)) return Number(pid)
  } catch {}
}

function endProcess(pid: number, signal: NodeJS.Signals): void {
  try {
    process.kill(pid, signal)
  } catch {}
}

const END_HOLDERS = `$held = @(Get-CimInstance Win32_Process |
  Where-Object { $_.CommandLine -and $_.CommandLine.Contains($env:BRENNIC_PROFILE) })
$held | ForEach-Object { Stop-Process -Id $_.ProcessId -Force -ErrorAction SilentlyContinue }
$held.Count`

/** Windows has no such lock: there an engine that could not start may have met another. True when one was ended. */
export async function endedOnWindows(profile: string): Promise<boolean> {
  if (!IS_WIN) return false
  const { runPowerShell } = await import('../../../core/pc/shell.ts')
  const { out } = await runPowerShell(END_HOLDERS, { env: childEnv({ BRENNIC_PROFILE: profile }) })
  return Number(out) > 0
}
