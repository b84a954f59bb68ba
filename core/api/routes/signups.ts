import type { App } from '../../../common/app.ts'
import { notFound } from '../../../common/errors.ts'
import { visible } from '../../../common/owners.ts'
import { is } from '../../../common/shape.ts'
import type { Routes } from '../route.ts'

const { plain } = is
const SIGNUP = {
  site: plain,
  name: plain,
  url: plain,
  address: plain,
  identity: plain,
  signInAs: plain,
  needs: is.either(plain, is.list(plain)),
  notes: plain,
  note: plain,
  status: plain,
  statusNote: plain,
  agentId: plain,
  owner: plain,
}

export function registerSignupRoutes({ host }: Routes, { signups }: App): void {
  if (!signups) return

  host('GET', '/api/signups', ({ who }) => signups.list(who?.user))

  host('POST', '/api/signups', SIGNUP, ({ body, who }) => signups.add(body, who?.user))

  host('POST', '/api/signups/:id', SIGNUP, ({ params, body, who }) =>
    visible(signups.update(params.id, body, who?.user), who?.user),
  )

  host('POST', '/api/signups/:id/remove', ({ params, who }) => {
    if (!signups.remove(params.id, who?.user)) throw notFound()
    return { ok: true }
  })

  host('POST', '/api/signups/:id/start', { chatId: is.orNull(is.id) }, ({ params, body, who }) => {
    const { id } = visible(signups.get(params.id), who?.user)
    return signups.start(id, { owner: who?.user, chatId: body.chatId })
  })
}
