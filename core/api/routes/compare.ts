import type { App } from '../../../common/app.ts'
import { EFFORT } from '../../../common/models/shapes.ts'
import { is } from '../../../common/shape.ts'
import { asText } from '../../../common/text.ts'
import type { Route } from '../route.ts'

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

export function registerCompareRoutes(route: Route, { compare }: App): void {
  route('POST', '/api/compare', REQUEST, ({ body, who }) =>
    compare.createRun({
      ...body,
      prompt: asText(body.prompt).trim(),
      blind: body.blind === true,
      owner: who?.user,
    }),
  )
  route('GET', '/api/compare', async ({ query, owner }) => ({
    newest: await compare.newestOf(query.get('chatId'), owner),
  }))
  route('GET', '/api/compare/:id', ({ params, owner }) => compare.get(params.id, owner))
  route('POST', '/api/compare/:id/stop', { index: is.anything }, ({ params, body, owner }) =>
    compare.stop(params.id, body.index, owner),
  )
  route('POST', '/api/compare/:id/vote', VOTE, ({ params, body, owner }) =>
    compare.vote(params.id, body.tie === true ? null : body.winnerIndex, owner),
  )
  route('POST', '/api/compare/:id/use', ({ params, owner }) => compare.use(params.id, owner))
}
