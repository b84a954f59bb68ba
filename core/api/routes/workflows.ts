import type { App } from '../../../common/app.ts'
import { is } from '../../../common/shape.ts'
import type { Routes } from '../route.ts'

const WORKFLOW = { name: is.plain, nodes: is.anything, edges: is.anything }

export function registerWorkflowRoutes({ open }: Routes, { workflows }: App): void {
  open('GET', '/api/workflows', ({ who }) => ({ workflows: workflows.list(who?.user) }))

  open('POST', '/api/workflows', WORKFLOW, ({ body, who }) => workflows.create(body, who?.user))

  open('POST', '/api/workflows/:id', WORKFLOW, ({ params, body, who }) =>
    workflows.update(params.id, body, who?.user),
  )

  open('POST', '/api/workflows/:id/remove', ({ params, who }) => ({
    ok: workflows.remove(params.id, who?.user),
  }))

  open('POST', '/api/workflows/:id/restore', ({ params, who }) => workflows.restore(params.id, who?.user))

  open('POST', '/api/workflows/:id/run', { chatId: is.orNull(is.id) }, ({ params, body, who }) =>
    workflows.start(workflows.get(params.id, who?.user), body.chatId),
  )

  // Each run holds the whole outputs of its nodes: `limit` spares whoever shows only the newest.
  open('GET', '/api/workflows/:id/runs', async ({ params, query, who }) => ({
    runs: (await workflows.listRuns(params.id, who?.user)).slice(0, Number(query.get('limit')) || undefined),
  }))

  open('GET', '/api/workflows/runs/:id', ({ params, who }) => workflows.getRun(params.id, who?.user))

  open('POST', '/api/workflows/runs/:id/retry-node', { nodeId: is.text }, ({ params, body, who }) =>
    workflows.retryNode(params.id, body.nodeId ?? '', who?.user),
  )
}
