import type { App } from '../../../common/app.ts'
import { notFound } from '../../../common/errors.ts'
import { isRecord } from '../../../common/records.ts'
import type { Route } from '../route.ts'
import { narrowBody } from '../scope.ts'

/** Only the program itself starts work that asks nobody. */
const NEVER_FROM_OUTSIDE = ['autoApprove', 'headless']

export function registerOutboxRoutes(route: Route, app: App): void {
  const { outbox } = app
  const known = (found: boolean) => {
    if (!found) throw notFound()
    return { ok: true }
  }

  route('GET', '/api/outbox', ({ owner }) => ({ items: outbox.list(owner), online: outbox.online }))

  route('POST', '/api/outbox', ({ body, who, owner }) => {
    const { id, kind, chatId } = body
    const payload = isRecord(body.payload) ? body.payload : {}
    if (who?.scoped) narrowBody(app, payload, who)
    for (const mark of NEVER_FROM_OUTSIDE) delete payload[mark]
    const item = outbox.enqueue({ id, kind, chatId, payload, owner: owner ?? body.owner ?? null })
    return item ? { ok: true, item } : { ok: true, duplicate: true }
  })

  route('POST', '/api/outbox/flush', async () => {
    await outbox.drain()
    return { ok: true }
  })

  route('POST', '/api/outbox/online', ({ body }) => {
    outbox.setOnline(body.online !== false)
    return { ok: true, online: outbox.online }
  })

  route('POST', '/api/outbox/:id/cancel', ({ params, owner }) => known(outbox.cancel(params.id, owner)))
  route('POST', '/api/outbox/:id/move', ({ params, body, owner }) =>
    known(outbox.move(params.id, body.dir, owner)),
  )
  route('POST', '/api/outbox/:id/edit', ({ params, body, owner }) =>
    known(outbox.edit(params.id, String(body.text ?? ''), owner)),
  )
}
