import { later } from '../slots/later.ts'
import { runStrips } from '../slots/runs.ts'

runStrips.add(500, {
  view: later(() => import('../components/bids/BidPackStrip.tsx'), 'BidPackStrip'),
  hasRuns: ({ bids }) => Object.keys(bids).length > 0,
})
