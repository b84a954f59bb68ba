import type { App } from '../../common/app.ts'
import { sleep } from '../../common/time.ts'
import type { Crypt } from '../../core/bridge.ts'
import { config } from '../../core/config.ts'
import { headlessJobsToWaitFor } from '../../core/headless/jobs.ts'
import { claimInstance } from '../instance.ts'
import { prepareDesktop } from '../prepare-desktop.ts'
import { quit } from '../quit.ts'
import { isIdleAndAway, relaunchAtExit } from '../relaunch.ts'
import { secondStart } from '../second-start.ts'
import type { Shell } from '../shell.ts'
import { startCore, startGuiForCli } from '../start.ts'
import type { CliResult } from './result.ts'

/** What a command-line mode needs of the process around it. `crypt` and `startCore` need the lock. */
export interface CliHost {
  dataDir: string
  /** What is told when the process is closed meanwhile, where that does not end the work. */
  ifClosed?: CliResult
  /** Makes this the one copy that works on the data folder, unless another is. */
  takeLock(): Promise<boolean>
  crypt(): Promise<Crypt | null>
  /** Without a window and without presence. */
  startCore(): Promise<App>
  /** Ends the process, once nobody needs it any more. */
  finish(code: number): Promise<void>
}

export function cliHost(shell: Shell): CliHost {
  const { dataDir, args } = shell.launch
  return {
    dataDir,
    takeLock: () =>
      claimInstance(dataDir, args, (others) => {
        if (!shell.quitting) void secondStart(shell, others)
        return !shell.quitting
      }),
    async crypt() {
      await prepareDesktop(shell)
      return shell.desktop.crypt()
    },
    async startCore() {
      await prepareDesktop(shell)
      const core = await startCore(shell)
      // The person opened the program while this one was starting.
      if (shell.showWhenReady) void startGuiForCli(shell)
      return core
    },
    finish: (code) => finish(shell, code),
  }
}

async function finish(shell: Shell, code: number): Promise<void> {
  const { core } = shell
  while (core) {
    // A window that is still on its way would pass for one that the person has left.
    await shell.cliGui?.catch(() => {})
    // Other command lines read their results from this process.
    if (headlessJobsToWaitFor(core)) await sleep(config.jobPoll)
    else if (shell.cliGui && !(await isIdleAndAway(shell))) await sleep(config.awayPoll)
    else break
  }
  // The person has opened the program meanwhile: an ordinary copy takes this one's place.
  if (shell.cliGui && !shell.quitting) relaunchAtExit(shell)
  await quit(shell, code)
}
