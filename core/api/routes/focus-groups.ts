import type { App } from '../../../common/app.ts'
import { is } from '../../../common/shape.ts'
import { applyFocusGroupVote } from '../../focus-groups/vote.ts'
import { castVote } from '../../studies/vote.ts'
import type { Route } from '../route.ts'

export function registerFocusGroupRoutes(route: Route, app: App): void {
  route('POST', '/api/focus-groups/:id/vote', { keep: is.anything }, ({ params, body }) =>
    castVote(app.focusGroups, params.id, (run) => applyFocusGroupVote(run, body.keep), 'Unknown finding'),
  )
}
