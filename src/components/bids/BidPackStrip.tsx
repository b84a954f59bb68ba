import type { BidState, BidWithFiles } from '../../../common/bids.ts'
import { api } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'
import { listedRuns, RunStrip } from '../agents/RunStrip.tsx'
import { download } from '../widgets/download.ts'
import { toastFailure } from '../widgets/toast-failure.ts'

const PROPOSAL = 'proposal.md'

export function BidPackStrip() {
  const bids = useAppStore((state) => state.bids)
  return (
    <RunStrip
      kind="Bid pack"
      list={listedRuns(Object.values(bids))}
      stopTool="bid_stop"
      offer={(bid) => bid.status === 'done' && bid.file && <DownloadLink bid={bid} />}
    />
  )
}

const DownloadLink = ({ bid: { id, name } }: { bid: BidState }) => (
  <>
    {' · '}
    <button
      type="button"
      className="link"
      aria-label={`Download proposal for ${name}`}
      onClick={() => toastFailure(downloadProposal(id))}
    >
      Download proposal
    </button>
  </>
)

async function downloadProposal(id: string): Promise<void> {
  const { files } = await api<BidWithFiles>(`/api/bids/${id}`)
  if (!files[PROPOSAL]) throw new Error('No proposal file yet')
  download(PROPOSAL, files[PROPOSAL])
}
