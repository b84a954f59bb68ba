import type { App } from '../../../common/app.ts'
import { found } from '../../../common/errors.ts'
import { continueStudy } from '../../studies/continue.ts'
import type { StudyRun } from '../../studies/run.ts'
import type { StudyRuns } from '../../studies/study-runs.ts'
import type { Route } from '../route.ts'

/** "Continue", for every kind of study that may fail. */
export function registerStudyRoutes(route: Route, app: App): void {
  const goesOn = <R extends StudyRun>(family: string, runs?: StudyRuns<R>) =>
    route('POST', `/api/${family}/:id/continue`, async ({ params, owner }) => {
      await continueStudy(found(runs), found(await runs?.find(params.id, owner)))
      return { ok: true }
    })
  goesOn('research', app.research)
  goesOn('bids', app.bids)
  goesOn('tournaments', app.tournaments)
  goesOn('focus-groups', app.focusGroups)
  goesOn('fan-outs', app.fanOuts)
}
