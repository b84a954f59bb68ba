/** The one note that brings the result into the chat. */
import { paragraphs } from '../../common/text.ts'
import { MINUTE } from '../../common/time.ts'
import { postOnce } from '../studies/notes.ts'
import { type FocusGroups, KIND, type LiveFocusGroup, reportCount } from './run.ts'

export function postResult(runs: FocusGroups, run: LiveFocusGroup): Promise<void> {
  const { id, name, count, startedAt, cp } = run
  const finished = reportCount(run)
  const others =
    finished < count ? `; ${count - finished} never finished, even on the free fallback models` : ''
  const minutes = Math.max(1, Math.round((Date.now() - startedAt) / MINUTE))
  const slips = run.url
    ? ' Findings marked "check first" may be browser-automation slips: confirm each one with a real browser before fixing it.'
    : ''
  const head = `**Focus group "${name}" finished.** ${finished} of ${count} testers sent a report${others}. Average ease of use ${cp.avg} of 10, ${minutes} min.${slips} Saved in ${cp.dir} (report.md plus one file per tester).`
  return postOnce(runs, run, {
    text: paragraphs(head, cp.report),
    source: KIND,
    meta: { focusGroupId: id },
    otherwise: `Focus group "${name}" finished; saved to ${cp.dir}`,
  })
}
