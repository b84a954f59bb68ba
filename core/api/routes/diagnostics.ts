import type { App } from '../../../common/app.ts'
import { failureLog } from '../../diagnostics/failure-log.ts'
import { loadDiagnosticsHistory } from '../../diagnostics/history.ts'
import type { Routes } from '../route.ts'

export function registerDiagnosticsRoutes({ open }: Routes, app: App): void {
  open('GET', '/api/diagnostics', ({ owner }) => {
    const history = loadDiagnosticsHistory(app, owner)
    return { last: history[0] ?? null, history, failureLog: failureLog(app, owner) }
  })
  open('POST', '/api/diagnostics/run', async ({ body, owner }) => {
    const { runDiagnostics } = await import('../../diagnostics/run.ts')
    return runDiagnostics(app, { includeModelPing: body.includeModelPing === true, owner })
  })
}
