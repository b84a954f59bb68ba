import { BidNoteFiles } from '../components/bids/BidNoteFiles.tsx'
import { later } from '../slots/later.ts'
import { answerNotes } from '../slots/messages.ts'
import { runStrips } from '../slots/runs.ts'
import { isListed } from '../store/studies.ts'

runStrips.add(500, {
  view: later(() => import('../components/bids/BidPackStrip.tsx'), 'BidPackStrip'),
  hasRuns: (state) => Object.values(state.bids).some((run) => isListed(run, state)),
})
answerNotes.add(600, BidNoteFiles)
