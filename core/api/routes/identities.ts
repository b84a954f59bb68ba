import type { App } from '../../../common/app.ts'
import { is } from '../../../common/shape.ts'
import type { Route } from '../route.ts'

const IDENTITY = {
  id: is.orNull(is.text),
  name: is.text,
  profile: is.orNull(is.map(is.plain)),
  owner: is.orNull(is.text),
}

export function registerIdentityRoutes(route: Route, { identities }: App): void {
  if (!identities) return

  route('GET', '/api/identities', () => ({ identities: identities.list() }))

  route('POST', '/api/identities', IDENTITY, ({ body }) => identities.save(body))

  route('POST', '/api/identities/:id/remove', async ({ params: { id } }) => ({
    ok: await identities.remove(id),
  }))
}
