import type { App } from '../../../common/app.ts'
import { maySee } from '../../../common/owners.ts'
import { is } from '../../../common/shape.ts'
import type { WebUser } from '../../../common/state.ts'
import { announceKeys } from '../../vaults/key-import.ts'
import { noCredential } from '../../vaults/login-secret.ts'
import type { Routes } from '../route.ts'

const { text } = is
const LOGIN = {
  service: text,
  label: text,
  url: text,
  site: text,
  username: text,
  password: text,
  identity: text,
  notes: text,
  owner: is.orNull(text),
}

/** A web user has only their own logins, the super administrator too. The local window has everybody's. */
export function registerCredentialRoutes({ host }: Routes, { credentials }: App): void {
  if (!credentials) return

  const assertOwn = (id: string, who?: WebUser) => {
    const login = credentials.get(id)
    if (!login || !maySee(login, who?.user)) throw noCredential(id)
  }

  host('GET', '/api/vault', ({ who }) => ({ groups: credentials.list({ owner: who?.user }) }))

  host('POST', '/api/vault', LOGIN, ({ body, who }) =>
    credentials.add({ ...body, owner: who?.user ?? body.owner }),
  )

  host('POST', '/api/vault/:id', LOGIN, ({ params: { id }, body, who }) => {
    assertOwn(id, who)
    return credentials.update(id, { ...body, owner: who?.user ?? body.owner })
  })

  host('POST', '/api/vault/:id/remove', async ({ params: { id }, who }) => {
    if (credentials.get(id)) assertOwn(id, who)
    return { ok: await credentials.remove(id) }
  })

  host('POST', '/api/vault/:id/move', { dir: is.anything }, ({ params: { id }, body, who }) => {
    assertOwn(id, who)
    return credentials.move(id, body.dir)
  })
}

export function registerBrenvaultRoutes({ host }: Routes, app: App): void {
  const brenvault = app.brenvault!

  const announced = async (report: object) => {
    await announceKeys(app)
    return { ...report, status: brenvault.status() }
  }

  host('GET', '/api/brenvault', () => brenvault.status())

  host('POST', '/api/brenvault/init', () => brenvault.init())

  host('POST', '/api/brenvault/import', { overwrite: is.flag }, ({ body }) =>
    brenvault.importToApp(body).then(announced),
  )

  host('POST', '/api/brenvault/save', { overwrite: is.flag }, ({ body }) =>
    brenvault.saveFromApp(body).then(announced),
  )

  host('POST', '/api/brenvault/sync', async () => ({
    out: await brenvault.sync(),
    status: brenvault.status(),
  }))
}
