import type { Agent } from '../../../common/agents/agent.ts'
import { buildTrace, traceToMarkdown } from '../../../common/agents/trace.ts'
import type { App } from '../../../common/app.ts'
import { maySee, visible } from '../../../common/owners.ts'
import { is } from '../../../common/shape.ts'
import type { WebUser } from '../../../common/state.ts'
import { longListReply } from '../long-list.ts'
import { rawReply } from '../reply.ts'
import type { Routes } from '../route.ts'

export function registerAgentRoutes({ open }: Routes, app: App): void {
  const { agents } = app

  open('GET', '/api/agents', ({ owner }) =>
    longListReply(
      agents
        .list()
        .values()
        .filter((agent) => maySee(agent, owner))
        .map(agents.publicAgent),
    ),
  )
  open('GET', '/api/agents/:id', ({ params, owner }) =>
    agents.publicAgent(visible(agents.get(params.id), owner)),
  )

  // The manager checks the fields: the same request may come through the outbox.
  open('POST', '/api/agents', ({ body, who }) =>
    agents.publicAgent(agents.spawnRequested(body, { owner: who?.user })),
  )

  open('POST', '/api/agents/watch', { id: is.orNull(is.text) }, ({ body, who, owner }) => {
    const agent = agents.get(body.id ?? '')
    const seen = agent && maySee(agent, owner) ? agent : undefined
    if (who) watchAs(app, who, seen)
    else agents.watched = body.id || null
    return seen ? agents.publicAgent(seen) : {}
  })

  open('POST', '/api/agents/clear', async ({ owner }) => {
    await agents.clearFinished((agent) => maySee(agent, owner))
    return { ok: true }
  })

  open('POST', '/api/agents/:id/stop', ({ params }) => ({ ok: agents.stop(params.id) }))
  open('POST', '/api/agents/:id/message', { text: is.text }, ({ params, body }) =>
    agents.publicAgent(agents.message(params.id, body.text ?? '')),
  )
  open('DELETE', '/api/agents/:id', ({ params }) => {
    agents.remove(params.id)
    return { ok: true }
  })

  open('POST', '/api/agents/:id/compact', { force: is.flag }, ({ params, body: { force = true } }) =>
    agents.compactNow(params.id, { force }),
  )
  open('GET', '/api/agents/:id/checkpoints', ({ params }) => agents.getCheckpoints(params.id))

  const traceOf = (id: string, owner?: string | null) => buildTrace(visible(agents.get(id), owner))
  open('GET', '/api/agents/:id/trace', ({ params, owner }) => traceOf(params.id, owner))
  open('GET', '/api/agents/:id/trace.md', ({ params, owner }) =>
    rawReply({ raw: traceToMarkdown(traceOf(params.id, owner)), type: 'text/markdown; charset=utf-8' }),
  )
}

function watchAs({ agents }: App, { user }: WebUser, agent: Agent | undefined): void {
  if (agent) agents.webWatch.set(user, agent.id)
  else agents.webWatch.delete(user)
}
