import type { App } from '../../../common/app.ts'
import { isSafeBlockId, validateStructuredState } from '../../../common/chats/structured.ts'
import { StatusError } from '../../../common/errors.ts'
import { isRecord } from '../../../common/records.ts'
import type { Route } from '../route.ts'

/** What happens in a chat: messages and answers, what the person thinks of them, and its context. */
export function registerTurnRoutes(route: Route, app: App): void {
  const { chats } = app

  route('POST', '/api/chats/:id/send', ({ params, body }) => chats.send(params.id, body))
  route('POST', '/api/chats/:id/fork', ({ params, body }) => chats.fork(params.id, body.msgId))
  route('POST', '/api/chats/:id/stop', ({ params }) => ({ stopped: chats.stop(params.id) }))
  route('POST', '/api/chats/:id/unqueue', ({ params, body }) => chats.unqueue(params.id, body.msgId))
  route('POST', '/api/chats/:id/regenerate', ({ params, body }) => {
    chats.regenerate(params.id, body.msgId, { note: body.note })
    return { ok: true }
  })
  route('POST', '/api/chats/:id/edit', ({ params, body }) => {
    chats.edit(params.id, body.msgId, body.text, body)
    return { ok: true }
  })

  route('POST', '/api/chats/:id/messages/:msgId/feedback', ({ params, body: { rating = null, note } }) =>
    chats.setFeedback(params.id, params.msgId, rating, note),
  )
  route('POST', '/api/feedback/summary', ({ who }) => chats.feedbackSummary(who?.user))

  route('POST', '/api/chats/:id/structured', ({ params, body }) => {
    const { msgId, partIndex, blockId, state } = body
    if (!msgId || partIndex == null || !blockId || !isRecord(state)) {
      throw new StatusError(400, 'msgId, partIndex, blockId and state are required')
    }
    if (!isSafeBlockId(String(blockId))) throw new StatusError(400, 'bad blockId')
    const checked = validateStructuredState(state)
    if (!checked.ok) throw new StatusError(400, checked.error)
    return chats.setStructuredState(params.id, { msgId, partIndex, blockId: String(blockId), state })
  })

  route('POST', '/api/chats/:id/compact', ({ params, body }) =>
    chats.compactNow(params.id, { force: true, ...body }),
  )
  route('GET', '/api/chats/:id/checkpoints', ({ params }) => chats.getCheckpoints(params.id))
  route('GET', '/api/chats/:id/context', ({ params }) => chats.getContext(params.id))
  route('POST', '/api/chats/:id/compact/undo', ({ params }) => chats.undoCompaction(params.id))
  route('PATCH', '/api/chats/:id/compact', ({ params, body }) =>
    chats.editCheckpoint(params.id, body.summaryText ?? body.summary),
  )
  route('DELETE', '/api/chats/:id/compact', ({ params }) => chats.undoCompaction(params.id))
}
