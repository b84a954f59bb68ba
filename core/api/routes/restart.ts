import type { App } from '../../../common/app.ts'
import type { Route } from '../route.ts'

export function registerRestartRoutes(route: Route, app: App): void {
  route('POST', '/api/app/prepare-update', () => app.agents.pauseForRestart())
  route('POST', '/api/app/resume', () => app.agents.resumeAfterRestart())
}
