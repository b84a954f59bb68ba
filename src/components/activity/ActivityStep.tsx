import { memo, useState } from 'react'
import type { ToolPart } from '../../../common/chats/messages.ts'
import { explainForPart, redactText } from '../../../common/recovery.ts'
import { cutEnd, lowerFirst } from '../../../common/text.ts'
import { isActive } from './activity.ts'
import { describeToolCall, type ToolPhrase } from './phrasing.ts'
import { RecoveryCardView } from './RecoveryCard.tsx'
import { StepDetails } from './StepDetails.tsx'

interface ActivityStepProps {
  part: ToolPart
  chatId?: string | null
  msgId?: string
  agentId?: string
}

const TONES: Partial<Record<ToolPart['status'], string>> = { error: 'bad', denied: 'muted' }

/** One tool call in words, with what it was given and what came back. */
export const ActivityStep = memo(function ActivityStep({ part, chatId, msgId, agentId }: ActivityStepProps) {
  const [isOpen, setOpen] = useState(false)
  const phrase = describeToolCall(part)
  const { status, external, name } = part
  const hasFailed = status === 'error' || status === 'denied'
  return (
    <li data-tone={TONES[status]}>
      {stepText(part, phrase)}{' '}
      {!external && (
        <button
          type="button"
          className="link"
          aria-expanded={isOpen}
          aria-label={`${isOpen ? 'Hide' : 'Show'} details for: ${phrase.past}`}
          onClick={() => setOpen(!isOpen)}
        >
          {isOpen ? 'hide details' : 'details'}
        </button>
      )}
      {isOpen && <StepDetails part={part} chatId={chatId} />}
      {hasFailed && (
        <RecoveryCardView
          compact
          part={part}
          toolName={name}
          message={{ id: msgId }}
          chatId={chatId}
          agentId={agentId}
        />
      )}
    </li>
  )
})

function stepText(part: ToolPart, { now, past }: ToolPhrase): string {
  const { status, progress } = part
  if (isActive(part)) return `${now}…${progress ? ` · ${progress}` : ''}`
  if (status === 'denied') return `Skipped ${lowerFirst(now)}${saidNo(part) ? ' (you said no)' : ''}`
  if (status !== 'error') return past
  const reason = errorLine(part)
  return `${now} didn't work${reason && ` — ${reason}`}`
}

/** A question can also end because the answer was stopped. */
const saidNo = (part: ToolPart) => explainForPart(part)?.headline === 'You said no to this step'

const MAX_ERROR_LINE = 160

const errorLine = ({ result = '' }: ToolPart) =>
  cutEnd(redactText(result.replace(/^Error:\s*/, '').split('\n', 1)[0]), MAX_ERROR_LINE)
