import { isVoteOpen } from '../../../common/focus-groups.ts'
import { useAppStore } from '../../store/store.ts'
import { RunNotice } from '../agents/RunStrip.tsx'
import { useNow } from '../widgets/hooks.ts'
import { FindingsVote } from './FindingsVote.tsx'

export function FocusGroupStrip() {
  const groups = useAppStore((state) => state.focusGroups)
  const waiting = Object.values(groups).filter(isVoteOpen)
  // No event tells that a vote's time is up.
  useNow(waiting.length > 0)
  return waiting.map((group) => (
    <RunNotice key={group.id} status="waiting" question={<FindingsVote group={group} />}>
      <strong>Focus group</strong>: waiting for your vote
    </RunNotice>
  ))
}
