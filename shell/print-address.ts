import { fstatSync } from 'node:fs'
import { join } from 'node:path'
import type { Shell } from './shell.ts'
import { pageOrigin, pageUrl } from './window/page-url.ts'

/** Without a window, the interface is opened in any browser of this computer. */
export function printAddress(shell: Shell): void {
  const file = join(shell.launch.dataDir, 'session.json')
  console.log(
    isSystemLog()
      ? `Brennic AI runs at ${pageOrigin(shell)}/?t=… with the token that stands in ${file}.`
      : `Open ${pageUrl(shell)} in your browser.`,
  )
}

/** Where a service's output goes others read it, and the launch token must not stand there. */
function isSystemLog(): boolean {
  const { dev, ino } = fstatSync(process.stdout.fd)
  return process.env.JOURNAL_STREAM === `${dev}:${ino}`
}
