import type { App } from '../../../common/app.ts'
import { StatusError } from '../../../common/errors.ts'
import { is } from '../../../common/shape.ts'
import { callTool } from '../../loop/call-tool.ts'
import type { Routes } from '../route.ts'

const CALL = { name: is.plain, args: is.orNull(is.record({})), caller: is.orNull(is.text) }

/** Tools that are run directly, and the questions that tools ask. */
export function registerToolRoutes({ open }: Routes, app: App): void {
  const { approvals } = app

  open('POST', '/api/tools/run', CALL, async ({ body, who }) => {
    const tool = app.tools.forMain().find(({ name }) => name === body.name)
    if (!tool) throw new StatusError(404, `No tool ${body.name}`)
    const caller = { chatId: null, agentName: body.caller || 'Direct tool call', owner: who?.user }
    const result = await callTool(app, tool, body.args ?? {}, caller)
    if (!result) throw new StatusError(403, 'Denied by the user')
    return { text: result.text, images: result.images?.length ?? 0 }
  })

  open('POST', '/api/tools/undo', { id: is.required(is.text) }, async ({ body, owner }) => {
    await app.undos.takeBack(body.id, owner)
    return { ok: true }
  })

  open(
    'POST',
    '/api/approvals/:id',
    { decision: is.required(is.oneOf('allow', 'always', 'deny')) },
    ({ params, body }) => ({
      ok: approvals.resolve(params.id, body.decision),
    }),
  )

  open('GET', '/api/pc-grant', ({ who }) => ({ grant: approvals.grantOf(who?.user) }))
  open('POST', '/api/pc-grant/remove', ({ who }) => ({ removed: approvals.removeGrant(who?.user) }))
}
