/** Takes the place of `main.ts` while an update is on trial: whatever fails there, the version before comes back. */

import { ROOT, readLaunch } from './launch.ts'
import { appendToLog } from './log-file.ts'
import { startInPlace } from './start-again.ts'
import { failTrial, limitStart, mayStart } from './updates/trial.ts'

const { args, cli, dataDir } = readLaunch(process.argv.slice(2))

function goBack(): void {
  const outcome = failTrial(ROOT)
  if (!outcome) return
  console.error(outcome)
  appendToLog(dataDir, 'updater.log', `error ${outcome}`)
  startInPlace(args)
}

// A job for the command line ends with a code of its own, and opens no window.
if (!cli) {
  process.once('exit', (code) => code && goBack())
  if (!mayStart(ROOT)) process.exit(1)
  limitStart()
}
try {
  await import('./main.ts')
} catch (error) {
  // The program takes care of forgotten failures, and would live on without having started.
  console.error(error)
  process.exit(1)
}
