import type { App } from '../../../common/app.ts'
import { is } from '../../../common/shape.ts'
import { headlessSwarmStatus, startHeadlessSwarm } from '../../headless/jobs.ts'
import type { Routes } from '../route.ts'

const NEW_JOB = { spec: is.anything, out: is.text, secretValues: is.map(is.text) }

/** Where `--run-swarm` hands its job to a copy that runs already. */
export function registerHeadlessRoutes({ host }: Routes, app: App): void {
  host('POST', '/api/headless/swarm', NEW_JOB, ({ body }) => startHeadlessSwarm(app, body))
  host('GET', '/api/headless/swarm/:id', ({ params }) => headlessSwarmStatus(app, params.id))
}
