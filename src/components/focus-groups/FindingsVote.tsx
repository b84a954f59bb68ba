import { useState } from 'react'
import type { FocusGroupState } from '../../../common/focus-groups.ts'
import { post } from '../../api/client.ts'
import { VoteBox, VoteChoice } from '../agents/VoteBox.tsx'
import { ActionButton } from '../widgets/buttons.tsx'
import { flipped } from '../widgets/fields.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'

export function FindingsVote({ group }: { group: FocusGroupState }) {
  const all = group.findings.map(({ id }) => id)
  const [ticked, setTicked] = useState(all)
  const toggle = (id: string) => setTicked(flipped(ticked, id))
  const voteFor = (keep: string[]) => () => toastFailure(post(`/api/focus-groups/${group.id}/vote`, { keep }))
  return (
    <VoteBox
      name="Vote on findings"
      question="Keep or drop these findings?"
      actions={
        <>
          <ActionButton size="sm" variant="primary" onClick={voteFor(ticked)}>
            Confirm findings
          </ActionButton>
          <ActionButton size="sm" variant="ghost" onClick={voteFor(all)}>
            Keep all
          </ActionButton>
        </>
      }
    >
      {group.findings.map(({ id, title, severity, page }) => (
        <VoteChoice key={id} type="checkbox" checked={ticked.includes(id)} onChange={() => toggle(id)}>
          <strong>
            <bdi>{title}</bdi>
          </strong>{' '}
          severity {severity}
          {page && ` · ${page}`}
        </VoteChoice>
      ))}
    </VoteBox>
  )
}
