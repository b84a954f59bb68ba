import type { BidState } from '../../common/bids.ts'
import { atStart, onEvents, type Slice } from './state.ts'
import { type RunsById, runsById, withRun } from './studies.ts'

interface BidsSlice {
  /** The latest state of each bid pack of this launch. */
  bids: RunsById<BidState>
}

atStart({ take: (payload, state) => ({ bids: runsById(payload.bids, state.bids) }) })
onEvents({ bid: (run, set) => set(({ bids }) => ({ bids: withRun(bids, run) })) })

export const bids: Slice<BidsSlice> = () => ({ bids: {} })
