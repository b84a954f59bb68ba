import type { App } from '../../../common/app.ts'
import { is } from '../../../common/shape.ts'
import { CATALOG } from '../../starters/catalog.ts'
import { STARTER_INPUT } from '../../starters/starters.ts'
import type { Routes } from '../route.ts'

/** Built-in templates are neither counted nor pinned. */
const NOTHING_KEPT = { ok: true, builtin: true }
const isInCatalog = (id: string) => CATALOG.some((starter) => starter.id === id)

export function registerStarterRoutes({ open }: Routes, { starters }: App): void {
  open('GET', '/api/starters', ({ who }) => ({ starters: starters.offered(who) }))

  open('POST', '/api/starters', STARTER_INPUT, ({ body, who }) => starters.create(who, body))

  open('POST', '/api/starters/:id', STARTER_INPUT, ({ params, body, who }) =>
    starters.update(params.id, who, body),
  )

  open('POST', '/api/starters/:id/remove', ({ params, who }) => {
    starters.remove(params.id, who)
    return { ok: true }
  })

  open('POST', '/api/starters/:id/bring-back', ({ params, who }) => starters.bringBack(params.id, who))

  open('POST', '/api/starters/:id/use', ({ params: { id }, who }) =>
    isInCatalog(id) ? NOTHING_KEPT : starters.use(id, who),
  )

  open('POST', '/api/starters/:id/pin', { pinned: is.anything }, ({ params: { id }, body, who }) =>
    isInCatalog(id) ? NOTHING_KEPT : starters.update(id, who, { pinned: body.pinned !== false }),
  )
}
