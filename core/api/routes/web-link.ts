import type { App } from '../../../common/app.ts'
import { StatusError } from '../../../common/errors.ts'
import { is } from '../../../common/shape.ts'
import type { Routes } from '../route.ts'

const NO_LINK = { enabled: false, linked: false, state: 'off' }

export function registerWebLinkRoutes({ host }: Routes, app: App): void {
  function link() {
    if (!app.webLink) throw new StatusError(400, 'Linking is only available in the desktop app.')
    return app.webLink
  }

  host('GET', '/api/weblink', () => app.webLink?.status() ?? NO_LINK)
  host('POST', '/api/weblink/link', () => link().startLinking())
  host('POST', '/api/weblink/unlink', () => link().unlink())
  host('POST', '/api/weblink/approvals', { on: is.anything }, ({ body }) =>
    link().setWebApprovals(body.on !== false),
  )
}
