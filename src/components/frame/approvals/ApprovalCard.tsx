import { TriangleAlert } from 'lucide-react'
import type { ApprovalDecision, ApprovalRequest } from '../../../../common/approvals.ts'
import { useUiText } from '../../../i18n/language.ts'
import { answerApproval } from '../../../store/approvals.ts'
import { useAppStore } from '../../../store/store.ts'
import { ActionButton, type ButtonVariant } from '../../widgets/buttons.tsx'
import { Badge } from '../../widgets/marks.tsx'
import { ScrollingText } from '../../widgets/ScrollingText.tsx'
import { toastFailure } from '../../widgets/toast-failure.ts'
import { Lines } from './Lines.tsx'
import { answersTo, detailOf, nameOf, originOf, titleOf } from './words.ts'

const VARIANTS: Record<ApprovalDecision, ButtonVariant> = {
  allow: 'primary',
  always: 'default',
  deny: 'danger',
}

/** The card goes when the event says that the question is answered, here or anywhere else. */
export const answer = (id: string, decision: ApprovalDecision) => toastFailure(answerApproval(id, decision))

export function ApprovalCard({ request }: { request: ApprovalRequest }) {
  const title = useAppStore((state) => titleOf(request, state))
  const detail = detailOf(request)
  const t = useUiText()
  return (
    <article
      className="frame-approval float"
      data-tone="warn"
      role="alertdialog"
      aria-label={nameOf(request)}
      // The card gets the focus when the one beside it was answered, so that a second Enter answers nothing unread.
      tabIndex={-1}
    >
      <header>
        <TriangleAlert />
        <strong dir="auto" className={request.remotePc ? '' : 'truncate'} title={title}>
          {title}
        </strong>
        <Badge tone="warn">{request.risk}</Badge>
      </header>
      <p className="note">{originOf(request)}</p>
      {request.readFrom && <p className="note truncate">May come from: {request.readFrom}</p>}
      {detail && (
        <ScrollingText>
          <Lines of={detail} />
        </ScrollingText>
      )}
      {request.allowAll && (
        <p className="note">
          You won't be asked again for 30 days: your web chats can run any action, including on your linked
          PCs.
        </p>
      )}
      <footer>
        {answersTo(request, t).map(({ decision, text, name }) => (
          <ActionButton
            key={decision}
            size="sm"
            variant={VARIANTS[decision]}
            aria-label={name}
            onClick={() => answer(request.id, decision)}
          >
            {text}
          </ActionButton>
        ))}
      </footer>
    </article>
  )
}
