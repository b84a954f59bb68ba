import { useState } from 'react'
import { plainLine } from '../../../common/markdown.ts'
import { cutEnd } from '../../../common/text.ts'
import type { OpenVote } from '../../../common/tournaments.ts'
import { post } from '../../api/client.ts'
import { VoteBox, VoteChoice } from '../agents/VoteBox.tsx'
import { ActionButton } from '../widgets/buttons.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'

/** Characters of each answer, and the "…" behind them. */
const SHOWN = 301

export function TournamentWinnerVote({ id, vote, now }: { id: string; vote: OpenVote; now: number }) {
  const { finalists, judgeKey, expiresAt } = vote
  const [picked, setPicked] = useState('')
  const seconds = Math.max(0, Math.ceil((expiresAt - now) / 1000))
  const voteFor = (winner: string) => () => toastFailure(post(`/api/tournaments/${id}/vote`, { winner }))
  return (
    <VoteBox
      name="Vote for the winner"
      question="You pick the winner"
      hint={`(${seconds}s left, then judges decide)`}
      actions={
        <>
          <ActionButton size="sm" variant="primary" disabled={!picked} onClick={voteFor(picked)}>
            Confirm winner
          </ActionButton>
          <ActionButton size="sm" onClick={voteFor(judgeKey)}>
            Use judge winner
          </ActionButton>
          <ActionButton size="sm" variant="ghost" onClick={voteFor(judgeKey)}>
            Skip vote
          </ActionButton>
        </>
      }
    >
      {finalists.map(({ key, label, answer }) => (
        <VoteChoice
          key={key}
          type="radio"
          name={`winner-${id}`}
          checked={picked === key}
          onChange={() => setPicked(key)}
        >
          <strong>{label}</strong>: <bdi>{cutEnd(plainLine(answer), SHOWN)}</bdi>
        </VoteChoice>
      ))}
    </VoteBox>
  )
}
