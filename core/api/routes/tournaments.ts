import type { App } from '../../../common/app.ts'
import { is } from '../../../common/shape.ts'
import { castVote } from '../../studies/vote.ts'
import { applyTournamentVote } from '../../tournaments/vote.ts'
import type { Routes } from '../route.ts'

export function registerTournamentRoutes({ host }: Routes, app: App): void {
  host('POST', '/api/tournaments/:id/vote', { winner: is.text }, ({ params, body }) =>
    castVote(app.tournaments, params.id, (run) => applyTournamentVote(run, body.winner), 'Unknown winner'),
  )
}
