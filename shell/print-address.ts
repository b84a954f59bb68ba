import { fstatSync } from 'node:fs'
import { join } from 'node:path'
import type { Shell } from './shell.ts'
import { pageOrigin, pageUrl } from './window/page-url.ts'

/** Without a window, the interface is opened in any browser of this computer. */
export function printAddress(shell: Shell): void {
  const file = join(shell.launch.dataDir, 'session.json')
  console.log(
    isLog()
      ? `Brennic AI runs at ${pageOrigin(shell)}/?t=… with the token that stands in ${file}.`
      : `Open ${pageUrl(shell)} in your browser.`,
  )
}

/** What goes into a file or the system's journal others may read, and the launch token must not stand there. */
function isLog(): boolean {
  const output = fstatSync(process.stdout.fd)
  return output.isFile() || process.env.JOURNAL_STREAM === `${output.dev}:${output.ino}`
}
