import type { ApprovalDecision } from '../../../common/approvals.ts'
import { useUiText } from '../../i18n/language.ts'
import { answerApproval } from '../../store/approvals.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { useMisclickGuard } from '../widgets/misclicks.ts'
import { toastFailure } from '../widgets/toast-failure.ts'

/** Whoever has answered the question before by key hears this one first, and then comes to its answers. */
function goOnHere(question: HTMLElement | null): void {
  if (document.activeElement?.closest('.activity-line')) question?.focus()
}

interface ApprovalAnswersProps {
  id: string
  /** What is asked, for whoever cannot see it beside the buttons. */
  question: string
}

/** Answers a step's question where it stands. The step itself shows what came of it. */
export function ApprovalAnswers({ id, question }: ApprovalAnswersProps) {
  const request = useAppStore(({ approvals }) => approvals.find((one) => one.id === id))
  const onClickCapture = useMisclickGuard(id)
  const t = useUiText()
  const { allow, deny } = request?.labels ?? {
    allow: t(request?.allowAll ? 'allowAll30' : 'allow'),
    deny: t('deny'),
  }
  const answer = (decision: ApprovalDecision) => toastFailure(answerApproval(id, decision))
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for fields
    <div
      className="actions"
      role="group"
      aria-label={question}
      aria-description={request?.summary}
      tabIndex={-1}
      ref={goOnHere}
      onClickCapture={onClickCapture}
    >
      <ActionButton size="sm" variant="soft" onClick={() => answer('allow')}>
        {allow}
      </ActionButton>
      <ActionButton size="sm" variant="danger" onClick={() => answer('deny')}>
        {deny}
      </ActionButton>
    </div>
  )
}
