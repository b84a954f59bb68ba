import type { App } from '../../../common/app.ts'
import { is } from '../../../common/shape.ts'
import { publicAddress } from '../../web-mode/organisations.ts'
import type { Routes } from '../route.ts'

const BURST = { model: is.text, total: is.plain, parallel: is.plain }

/** Signing in to the model router and the code host. */
export function registerAccountRoutes({ host, open }: Routes, app: App): void {
  open('POST', '/api/auth/openrouter', ({ who }) =>
    app.openrouter.start(who ? publicAddress(app.host ?? app) : undefined),
  )
  open('POST', '/api/openrouter/limit-test', BURST, ({ body }) => app.openrouter.limitTest(body))
  host('POST', '/api/auth/github', () => app.github.start())
}
