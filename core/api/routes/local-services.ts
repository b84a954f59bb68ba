import type { App } from '../../../common/app.ts'
import { startLocalRouter } from '../../models/local-router.ts'
import type { Routes } from '../route.ts'

const LOG_LINES = 100

/** Programs on this PC that answer models' calls. */
export function registerLocalServiceRoutes({ host }: Routes, app: App): void {
  host('POST', '/api/local/start', async () => ({ ok: await startLocalRouter(app) }))

  const hermes = app.hermes!
  host('POST', '/api/hermes/start', () => hermes.start())
  host('POST', '/api/hermes/stop', () => {
    hermes.stop()
    return { ok: true }
  })
  host('GET', '/api/hermes/log', () => ({ log: hermes.log.slice(-LOG_LINES) }))
}
