import type { App } from '../../../common/app.ts'
import { startLocalRouter } from '../../models/local-router.ts'
import type { Route } from '../route.ts'

const LOG_LINES = 100

/** Programs on this PC that answer models' calls. */
export function registerLocalServiceRoutes(route: Route, app: App): void {
  route('POST', '/api/local/start', async () => ({ ok: await startLocalRouter(app) }))

  const hermes = app.hermes!
  route('POST', '/api/hermes/start', () => hermes.start())
  route('POST', '/api/hermes/stop', () => {
    hermes.stop()
    return { ok: true }
  })
  route('GET', '/api/hermes/log', () => ({ log: hermes.log.slice(-LOG_LINES) }))
}
