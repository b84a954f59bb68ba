import { fstatSync } from 'node:fs'
import { sleep } from '../common/time.ts'
import { config } from '../core/config.ts'
import { findInstance, type RunningCopy } from './cli/running-copy.ts'
import type { Shell } from './shell.ts'
import { pageUrl } from './window/page-url.ts'

/** Milliseconds that a copy may take from its start until it answers. */
const START_PATIENCE = 15_000

/** Without a window, the interface is opened in any browser of this PC. */
export function printAddress(shell: Shell): void {
  console.log(
    isLog()
      ? 'Brennic AI runs. Start it once more in a terminal to see its address.'
      : `Open ${pageUrl(shell)} in your browser.`,
  )
}

/** To whoever starts the program while it runs. That copy may have no window to show. */
export async function tellRunning(dataDir: string): Promise<void> {
  console.log('Brennic AI is running already.')
  const copy = isLog() ? undefined : await startedCopy(dataDir)
  if (copy)
    console.log(`If no window appears, open http://127.0.0.1:${copy.port}/?t=${copy.token} in your browser.`)
}

/** Of two starts at once, the other may be a moment ahead only. */
async function startedCopy(dataDir: string): Promise<RunningCopy | undefined> {
  const deadline = Date.now() + START_PATIENCE
  while (Date.now() < deadline) {
    const copy = await findInstance(dataDir)
    if (copy) return copy
    await sleep(config.instancePoll)
  }
}

/** What goes into a file or the system's journal others may read, and the launch token must not stand there. */
function isLog(): boolean {
  const output = fstatSync(process.stdout.fd)
  return output.isFile() || process.env.JOURNAL_STREAM === `${output.dev}:${output.ino}`
}
