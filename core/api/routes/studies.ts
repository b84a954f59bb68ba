import type { App } from '../../../common/app.ts'
import { found } from '../../../common/errors.ts'
import { continueStudy } from '../../studies/continue.ts'
import type { StudyRun } from '../../studies/run.ts'
import type { StudyRuns } from '../../studies/study-runs.ts'
import type { Routes } from '../route.ts'

/** "Continue", for every kind of study that may fail. */
export function registerStudyRoutes({ host, open }: Routes, app: App): void {
  const goesOn = <R extends StudyRun>(add: Routes['open'], family: string, runs?: StudyRuns<R>) =>
    add('POST', `/api/${family}/:id/continue`, async ({ params, owner }) => {
      await continueStudy(found(runs), found(await runs?.find(params.id, owner)))
      return { ok: true }
    })
  goesOn(open, 'research', app.research)
  goesOn(open, 'bids', app.bids)
  goesOn(host, 'tournaments', app.tournaments)
  goesOn(host, 'focus-groups', app.focusGroups)
  goesOn(host, 'fan-outs', app.fanOuts)
}
