import type { App } from '../../../common/app.ts'
import type { LinkedApps, OrgAppList } from '../../../common/app-links.ts'
import { is } from '../../../common/shape.ts'
import { deleteLogin, logins, saveLogin } from '../../app-links/logins.ts'
import { orgApps, refreshOrgApps } from '../../app-links/org-apps.ts'
import type { Routes } from '../route.ts'

const { text, plain } = is
const ROLES = { posts: plain, media: plain }
const LINK = { code: plain, base: text, app: text, ...ROLES }
const LOGIN = { label: text, site: text, username: text, password: text, forApp: text }

export function registerAppLinkRoutes({ host }: Routes, app: App): void {
  const appLinks = app.appLinks!

  const orgAppList = (): OrgAppList => ({
    apps: orgApps(app),
    refreshedAt: app.store.settings.orgAppsRefreshedAt ?? null,
  })

  host('GET', '/api/orgapps', orgAppList)

  host('POST', '/api/orgapps/refresh', () => refreshOrgApps(app).then(orgAppList))

  host(
    'GET',
    '/api/applinks',
    (): LinkedApps => ({ links: appLinks.list(), preparing: appLinks.running.size }),
  )

  host('POST', '/api/applinks', LINK, ({ body }) => appLinks.link(body))

  host(
    'POST',
    '/api/applinks/:id/roles',
    ROLES,
    ({ params, body }) => appLinks.setRoles(params.id, body) ?? { message: 'No such link' },
  )

  host('POST', '/api/applinks/:id/unlink', ({ params }) => ({ ok: appLinks.unlink(params.id) }))

  host('GET', '/api/logins', () => ({ logins: logins(app) }))

  host('POST', '/api/logins', LOGIN, ({ body }) => saveLogin(app, body))

  host('POST', '/api/logins/:id/delete', async ({ params }) => ({ ok: await deleteLogin(app, params.id) }))
}
