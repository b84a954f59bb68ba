import type { App } from '../../../common/app.ts'
import { is } from '../../../common/shape.ts'
import { headlessSwarmStatus, startHeadlessSwarm } from '../../headless/jobs.ts'
import type { Route } from '../route.ts'

const NEW_JOB = { spec: is.anything, out: is.text, secretValues: is.map(is.text) }

/** Where `--run-swarm` hands its job to a copy that runs already. */
export function registerHeadlessRoutes(route: Route, app: App): void {
  route('POST', '/api/headless/swarm', NEW_JOB, ({ body }) => startHeadlessSwarm(app, body))
  route('GET', '/api/headless/swarm/:id', ({ params }) => headlessSwarmStatus(app, params.id))
}
