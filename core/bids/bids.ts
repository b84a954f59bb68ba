import type { App } from '../../common/app.ts'
import { EACH, maybe, optional } from '../store/form.ts'
import { TEXT } from '../store/forms.ts'
import { failureNote } from '../studies/notes.ts'
import { type StudyKind, StudyRuns } from '../studies/study-runs.ts'
import { exportFiles, postResult } from './output.ts'
import { buildPricing, checkCompliance, draftSections, SECTIONS, writeProposal } from './proposal.ts'
import { extractRequirements, ingest } from './requirements.ts'
import { type BidRun, type Bids, bidState, DEFAULT_NAME, KIND, type LiveBid } from './run.ts'

/** Runs the steps whose outcome the checkpoint does not hold yet. Each is saved as the next one begins. */
async function runBid(runs: Bids, run: LiveBid): Promise<undefined> {
  const { cp } = run
  if (!cp.texts) await ingest(runs, run)
  if (!cp.requirements) await extractRequirements(runs, run)
  if (cp.drafts?.length !== SECTIONS.length) await draftSections(runs, run)
  if (!cp.pricing) await buildPricing(runs, run)
  if (!cp.compliance) checkCompliance(runs, run)
  if (!cp.proposal) await writeProposal(runs, run)
  if (!cp.exported) await exportFiles(runs, run)
  await postResult(runs, run)
}

const BID_PACK: StudyKind<BidRun> = {
  noun: 'bid pack',
  folder: 'bids',
  form: {
    name: '',
    attachmentIds: [''],
    contextPaths: [''],
    pricingNotes: '',
    cp: {
      today: '',
      extracted: optional({ [EACH]: maybe([{ text: TEXT }]) }),
      requirements: optional([{}]),
      drafts: optional([{}]),
      pieces: optional({ count: 0, texts: [''] }),
      compliance: optional([{}]),
      coverage: maybe(0),
    },
  },
  pipeline: runBid,
  announce: (app, run) => app.events.emit('bid', bidState(run)),
  failed: failureNote(DEFAULT_NAME, KIND, 'bidId', ({ cp }) => cp.proposal),
}

export const createBids = (app: App): Bids => new StudyRuns(app, BID_PACK)
