import type { App } from '../../../common/app.ts'
import { notFound, StatusError } from '../../../common/errors.ts'
import { explainError } from '../../../common/recovery.ts'
import { is } from '../../../common/shape.ts'
import { handleRecoveryRetry } from '../../chats/recovery-retry.ts'
import type { Routes } from '../route.ts'

/** A card is made of whatever a failure holds; only these are read as numbers or texts. */
const FIGURES = { attempt: is.plain, attempts: is.plain, retryAfterMs: is.plain, idempotencyKey: is.plain }
const FAILURE = {
  ...FIGURES,
  status: is.plain,
  code: is.plain,
  retryAfter: is.plain,
  context: is.either(is.plain, is.record(FIGURES)),
}

const named = is.orNull(is.text)
const RETRY = {
  ...FAILURE,
  idempotencyKey: named,
  chatId: named,
  msgId: named,
  partId: named,
  agentId: named,
  messageId: named,
  tool: named,
  action: named,
  message: named,
  owner: named,
  args: is.orNull(is.record({})),
}

export function registerRecoveryRoutes({ open }: Routes, app: App): void {
  open('POST', '/api/recovery/explain', FAILURE, ({ body }) => ({ recovery: explainError(body) }))

  open('POST', '/api/recovery/retry', RETRY, async ({ body, who, owner }) => {
    if (owner && body.agentId && app.agents.get(body.agentId)?.owner !== owner) throw notFound()
    const reply = await handleRecoveryRetry(app, body, who)
    if (!reply.ok && reply.error) throw new StatusError(400, reply.error)
    return reply
  })
}
