/** One section of a saved report, written anew from its dossier. Neither status nor version changes. */

import { errorText } from '../../common/errors.ts'
import { cutLine } from '../../common/text.ts'
import { modelLadder } from '../models/ladder.ts'
import { doSave } from './output.ts'
import { STILL_RUNNING } from './refresh.ts'
import { ensureSections, sectionBody, stripInvalidCitations, withSection } from './report.ts'
import type { LiveResearch, ResearchRuns } from './run.ts'
import { sectionPrompt } from './tasks.ts'
import { askWriter } from './writer.ts'

const SECTION_LENGTH = 80

/** `signal` is the caller's: the run's own has fired when it was ever stopped. */
export async function expandDeepResearch(
  runs: ResearchRuns,
  run: LiveResearch,
  name: unknown,
  signal?: AbortSignal,
): Promise<void> {
  const { cp } = run
  const { dossier } = cp
  if (dossier?.length && run.status === 'running') throw new Error(STILL_RUNNING)
  if (!dossier?.length || !cp.report) throw new Error('That report has no dossier to expand from.')
  const section = cutLine(name, SECTION_LENGTH) || 'Findings'
  const show = (stage: string) => runs.publish(Object.assign(run, { stage }))

  show(`expanding ${section}`)
  try {
    const body = await writeSection(runs, run, section, signal)
    if (cp.dossier !== dossier) throw new Error('The report was refreshed meanwhile. Expand the new version.')
    const report = ensureSections(withSection(cp.report, section, body), dossier, cp.unanswered)
    cp.report = stripInvalidCitations(report, dossier)
    show('saving report')
    await doSave(runs, run)
  } finally {
    if (run.status !== 'running') show(run.status)
  }
}

async function writeSection({ app }: ResearchRuns, run: LiveResearch, section: string, signal?: AbortSignal) {
  const { chatId, owner } = run
  const prompt = sectionPrompt(run, section)
  try {
    const reply = await askWriter(app, { ladder: await modelLadder(app), chatId, owner, signal }, prompt)
    const body = sectionBody(reply, section)
    if (!body) throw new Error('the reply held no text for it')
    return body
  } catch (error) {
    throw new Error(
      `No model could write the section "${section}" (${errorText(error)}). The report is as it was.`,
    )
  }
}
