import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { App } from '../../common/app.ts'

/** What the program reports of failures while it runs. The shell writes it, below `logs` in the data folder. */
export const FAILURE_LOG = 'failures.log'

/** Where this PC's failures can be read, once there are any. Members of an organisation are told nothing of it. */
export function failureLog(app: App, owner?: string): string | undefined {
  const path = join(app.store.dir, 'logs', FAILURE_LOG)
  return !app.host && !owner && existsSync(path) ? path : undefined
}
