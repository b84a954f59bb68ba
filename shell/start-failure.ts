import { errorText } from '../common/errors.ts'
import { childEnv } from '../core/system/platform.ts'
import { showAlert } from '../scripts/alert.mjs'
import { isWritable } from '../scripts/set-up-lock.mjs'
import { trialIn } from '../scripts/versions.mjs'
import { isDiskFull } from './disk-room.ts'
import { APP_NAME, ICON, type Launch, ROOT } from './launch.ts'

/** Says why the program cannot start. Who started it by its icon has no terminal, and sees a message. */
export function tellStartFailure(error: unknown, { dataDir, cli }: Launch): void {
  const title = `${APP_NAME} cannot start`
  const advice = adviceOn(error as NodeJS.ErrnoException, dataDir)
  console.error(`${title}:`, advice ? `${errorText(error)}\n${advice}` : error)
  // An update that fails by itself gives way to the version before: the person has a program all the same.
  if (!cli && (advice || !trialIn(ROOT)))
    showAlert(title, advice ?? errorText(error), ICON, { env: childEnv() })
}

/** Who started the program by its icon would see nothing at all. */
export function tellMissingEngine(): void {
  const advice = 'It needs Chromium, Google Chrome or Microsoft Edge. Install one of them and start again.'
  showAlert(`${APP_NAME} cannot open its window`, advice, ICON, { env: childEnv() })
}

function adviceOn({ code, path }: NodeJS.ErrnoException, dataDir: string): string | undefined {
  if (isDiskFull(dataDir) || code === 'ENOSPC')
    return `The disk that holds ${dataDir} is full. Make room there and start again.`
  // The database that is the first to be opened in it does not say why it cannot be.
  const closed = (code === 'EACCES' && path) || (!isWritable(dataDir) && dataDir)
  if (closed) return `It may not read and write ${closed}. Allow it to, and start again.`
}
