import { useAppStore } from '../../store/store.ts'
import { listedRuns, RunStrip } from '../agents/RunStrip.tsx'
import { DownloadLinks } from './DownloadLinks.tsx'

export function BidPackStrip() {
  const bids = useAppStore((state) => state.bids)
  return (
    <RunStrip
      kind="Bid pack"
      list={listedRuns(Object.values(bids))}
      stopTool="bid_stop"
      family="bids"
      offer={(bid) => bid.status === 'done' && bid.file && <DownloadLinks id={bid.id} name={bid.name} />}
    />
  )
}
