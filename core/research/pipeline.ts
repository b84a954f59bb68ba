import { errorText } from '../../common/errors.ts'
import { packContext } from '../studies/files.ts'
import { assertNotStopped } from '../studies/run.ts'
import { hideSecrets } from '../system/hide-secrets.ts'
import { doResearch } from './claims.ts'
import { doVerify } from './dossier.ts'
import { doSave, keepVersion } from './output.ts'
import { approvePlan, doPlan } from './plan.ts'
import { diffDossiers } from './refresh.ts'
import { ensureSections, plainReport, stripInvalidCitations } from './report.ts'
import { DEFAULT_NAME, type LiveResearch, type ResearchRuns } from './run.ts'
import { reportPrompt } from './tasks.ts'
import { askWriter } from './writer.ts'

/** Runs the steps whose outcome the checkpoint does not hold yet. */
export async function runDeepResearch(runs: ResearchRuns, run: LiveResearch): Promise<undefined> {
  const { cp } = run
  await packContext(runs, run, DEFAULT_NAME)
  if (!cp.plan) await doPlan(runs, run)
  if (!cp.approved) await approvePlan(runs, run)
  if (!cp.approved) return void runs.end(run, 'stopped', 'plan denied')

  // Only while nothing of the new version exists: no restart copies that over the old one.
  if (cp.before && !cp.items) await keepVersion(run, cp.before.version)
  if (!cp.items) await doResearch(runs, run)
  if (!cp.dossier) await doVerify(runs, run)
  if (!cp.report) await doWrite(runs, run)
  if (cp.before?.dossier) cp.diff = diffDossiers(cp.before.dossier, cp.dossier!)

  runs.enter(run, 'saving report')
  await doSave(runs, run)
}

async function doWrite(runs: ResearchRuns, run: LiveResearch): Promise<void> {
  const { cp } = run
  const dossier = cp.dossier!
  runs.enter(run, 'writing report')
  const text = await askWriter(runs.app, run, reportPrompt(run)).catch((error) => {
    assertNotStopped(run)
    // A bare list of claims is better than nothing, but no successor to a written report.
    const reason = hideSecrets(runs.app, errorText(error))
    if (dossier.length && !cp.before?.report) return plainReport(dossier, reason)
    const what = dossier.length ? 'No model' : 'No sources were found, and no model'
    throw new Error(`${what} could write the report (${reason}).`)
  })
  cp.report = stripInvalidCitations(ensureSections(text, dossier, cp.unanswered), dossier)
}
