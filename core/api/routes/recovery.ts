import type { App } from '../../../common/app.ts'
import { notFound, StatusError } from '../../../common/errors.ts'
import { explainError } from '../../../common/recovery.ts'
import { handleRecoveryRetry } from '../../chats/recovery-retry.ts'
import type { Route } from '../route.ts'

export function registerRecoveryRoutes(route: Route, app: App): void {
  route('POST', '/api/recovery/explain', ({ body }) => ({ recovery: explainError(body) }))

  route('POST', '/api/recovery/retry', async ({ body, who, owner }) => {
    if (owner && body.agentId && app.agents?.get(body.agentId)?.owner !== owner) throw notFound()
    const reply = await handleRecoveryRetry(app, body, who)
    if (!reply.ok && reply.error) throw new StatusError(400, reply.error)
    return reply
  })
}
