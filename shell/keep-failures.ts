import { formatWithOptions } from 'node:util'
import { hideSecretValues } from '../common/secrets.ts'
import { cutEnd } from '../common/text.ts'
import { FAILURE_LOG } from '../core/diagnostics/failure-log.ts'
import { hideSecrets } from '../core/system/hide-secrets.ts'
import { withOrganisations } from '../core/web-mode/organisations.ts'
import { appendToLog } from './log-file.ts'
import type { Shell } from './shell.ts'

/** A service may refuse with a whole page. */
const MAX_REPORT = 5000
const CHAT_ID = /\bc_[\w-]{12}/g

/**
 * Writes whatever the program reports as an error or a warning into a file, too: started by its icon or by
 * itself, it has no terminal. Nothing of a private chat is written.
 */
export function keepFailures(shell: Shell): void {
  for (const level of ['error', 'warn'] as const) {
    const print = console[level]
    console[level] = (...parts: unknown[]) => {
      print(...parts)
      const report = formatWithOptions({ colors: false }, ...parts)
      const apps = shell.core ? withOrganisations(shell.core) : []
      const chats = report.match(CHAT_ID) ?? []
      if (apps.some(({ store }) => chats.some((id) => store.leavesNoTrace(id)))) return
      // Cut last: half a secret would not be found.
      const clean = hideSecretValues(apps.reduce((text, app) => hideSecrets(app, text), report))
      appendToLog(shell.launch.dataDir, FAILURE_LOG, `${level} ${cutEnd(clean, MAX_REPORT)}`)
    }
  }
}
