import type { App } from '../../../common/app.ts'
import { is } from '../../../common/shape.ts'
import { publicAddress } from '../../web-mode/organisations.ts'
import type { Route } from '../route.ts'

const BURST = { model: is.text, total: is.plain, parallel: is.plain }

/** Signing in to the model router and the code host. */
export function registerAccountRoutes(route: Route, app: App): void {
  route('POST', '/api/auth/openrouter', ({ who }) =>
    app.openrouter.start(who ? publicAddress(app.host ?? app) : undefined),
  )
  route('POST', '/api/openrouter/limit-test', BURST, ({ body }) => app.openrouter.limitTest(body))
  route('POST', '/api/auth/github', () => app.github.start())
}
