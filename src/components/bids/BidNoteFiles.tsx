import { later } from '../../slots/later.ts'
import type { AnswerProps } from '../../slots/messages.ts'
import { useAppStore } from '../../store/store.ts'

const DownloadLinks = later(() => import('./DownloadLinks.tsx'), 'DownloadLinks')

/** The strip above the agents shows the newest packs alone, and on the web nobody has the folder of the others. */
export function BidNoteFiles({ message: { bidId, failed } }: AnswerProps) {
  const isOnTheWeb = useAppStore((state) => !!state.web)
  if (!isOnTheWeb || !bidId || failed) return null
  return (
    <p className="note">
      Files
      <DownloadLinks id={bidId} />
    </p>
  )
}
