import type { App } from '../../../common/app.ts'
import { EFFORT } from '../../../common/models/shapes.ts'
import { is } from '../../../common/shape.ts'
import { asText } from '../../../common/text.ts'
import type { Routes } from '../route.ts'

const REQUEST = {
  chatId: is.orNull(is.text),
  prompt: is.plain,
  models: is.anything,
  blind: is.anything,
  shuffled: is.flag,
  reasoningEffort: EFFORT,
  attachmentIds: is.list(is.text),
}
const VOTE = { winnerIndex: is.anything, tie: is.anything }

export function registerCompareRoutes({ open }: Routes, { compare }: App): void {
  open('POST', '/api/compare', REQUEST, ({ body, who }) =>
    compare.createRun({
      ...body,
      prompt: asText(body.prompt).trim(),
      blind: body.blind === true,
      owner: who?.user,
    }),
  )
  open('GET', '/api/compare', async ({ query, owner }) => ({
    newest: await compare.newestOf(query.get('chatId'), owner),
  }))
  open('GET', '/api/compare/:id', ({ params, owner }) => compare.get(params.id, owner))
  open('POST', '/api/compare/:id/stop', { index: is.anything }, ({ params, body, owner }) =>
    compare.stop(params.id, body.index, owner),
  )
  open('POST', '/api/compare/:id/vote', VOTE, ({ params, body, owner }) =>
    compare.vote(params.id, body.tie === true ? null : body.winnerIndex, owner),
  )
  open('POST', '/api/compare/:id/use', ({ params, owner }) => compare.use(params.id, owner))
}
