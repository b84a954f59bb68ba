import type { App } from '../../../common/app.ts'
import type { Routes } from '../route.ts'

export function registerRestartRoutes({ host }: Routes, app: App): void {
  host('POST', '/api/app/prepare-update', () => app.agents.pauseForRestart())
  host('POST', '/api/app/resume', () => app.agents.resumeAfterRestart())
}
