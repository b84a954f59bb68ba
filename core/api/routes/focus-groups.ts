import type { App } from '../../../common/app.ts'
import { is } from '../../../common/shape.ts'
import { applyFocusGroupVote } from '../../focus-groups/vote.ts'
import { castVote } from '../../studies/vote.ts'
import type { Routes } from '../route.ts'

export function registerFocusGroupRoutes({ host }: Routes, app: App): void {
  host('POST', '/api/focus-groups/:id/vote', { keep: is.anything }, ({ params, body }) =>
    castVote(app.focusGroups, params.id, (run) => applyFocusGroupVote(run, body.keep), 'Unknown finding'),
  )
}
