import type { App } from '../../../common/app.ts'
import { notFound } from '../../../common/errors.ts'
import { publicRun } from '../../verification/run.ts'
import type { Routes } from '../route.ts'

export function registerVerificationRoutes({ open }: Routes, app: App): void {
  /** A member reaches a check of their own chat, unless somebody else has started it. */
  async function find(id: string, member?: string) {
    const run = await app.verifications.find(id)
    const owners = run ? [run.owner ?? member, app.store.chatOwner(run.chatId)] : []
    if (!run || (member && owners.some((owner) => owner !== member))) throw notFound()
    return run
  }

  open('POST', '/api/chats/:id/messages/:msgId/verify', ({ params, who }) =>
    publicRun(app.verifyAnswer({ chatId: params.id, msgId: params.msgId, owner: who?.user })),
  )
  open('GET', '/api/verifications/:id', async ({ params, owner }) => publicRun(await find(params.id, owner)))
  open('POST', '/api/verifications/:id/stop', async ({ params, owner }) => {
    const run = await find(params.id, owner)
    await app.verifications.stop(run)
    return publicRun(run)
  })
}
