import type { App } from '../../../common/app.ts'
import { is } from '../../../common/shape.ts'
import type { Routes } from '../route.ts'

const IDENTITY = {
  id: is.orNull(is.text),
  name: is.text,
  profile: is.orNull(is.map(is.plain)),
  owner: is.orNull(is.text),
}

export function registerIdentityRoutes({ host }: Routes, { identities }: App): void {
  if (!identities) return

  host('GET', '/api/identities', () => ({ identities: identities.list() }))

  host('POST', '/api/identities', IDENTITY, ({ body }) => identities.save(body))

  host('POST', '/api/identities/:id/remove', async ({ params: { id } }) => ({
    ok: await identities.remove(id),
  }))
}
