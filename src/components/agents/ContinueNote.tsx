import { post } from '../../api/client.ts'
import type { AnswerProps } from '../../slots/messages.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { useWork } from '../widgets/work.ts'

/** Where each kind of study is continued, by the field of its notes that holds its id. */
const FAMILIES = {
  researchId: 'research',
  bidId: 'bids',
  tournamentId: 'tournaments',
  focusGroupId: 'focus-groups',
  fanOutId: 'fan-outs',
}

export const continueStudy = (family: string, id: string) => post(`/api/${family}/${id}/continue`)

/** Below the note that a study has failed. */
export function ContinueNote({ message }: AnswerProps) {
  const { busy, run } = useWork()
  const [field, family] = Object.entries(FAMILIES).find(([field]) => message[field]) ?? []
  if (!message.failed || !field || !family) return null
  const goOn = () => continueStudy(family, String(message[field]))
  return (
    <div className="actions">
      <ActionButton
        size="sm"
        disabled={!!busy}
        onClick={() => run('continue', goOn, 'It goes on from its last finished step.')}
      >
        Continue
      </ActionButton>
    </div>
  )
}
