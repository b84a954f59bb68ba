import type { ApprovalDecision } from '../../../common/approvals.ts'
import { useUiText } from '../../i18n/language.ts'
import type { UiText } from '../../i18n/texts.ts'
import { answerApproval } from '../../store/approvals.ts'
import { isLimitedWebUser } from '../../store/start.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { useMisclickGuard } from '../widgets/misclicks.ts'
import { toastFailure } from '../widgets/toast-failure.ts'

/** The words of the two answers. For a web user the core takes one yes for all steps of the next 30 days. */
function wordsFor(tool: string, isLimited: boolean, t: UiText) {
  if (tool === 'signup_needs_you') return ['Done', 'Skip']
  return [t(isLimited && tool !== 'signup_submit' ? 'allowAll30' : 'allow'), t('deny')]
}

/** Answers a step's question where it stands. The step itself shows what came of it. */
export function ApprovalAnswers({ id, tool }: { id: string; tool: string }) {
  const isLimited = useAppStore((state) => isLimitedWebUser(state.web))
  const onClickCapture = useMisclickGuard(id)
  const [allow, deny] = wordsFor(tool, isLimited, useUiText())
  const answer = (decision: ApprovalDecision) => toastFailure(answerApproval(id, decision))
  return (
    <div className="actions" onClickCapture={onClickCapture}>
      <ActionButton size="sm" variant="soft" onClick={() => answer('allow')}>
        {allow}
      </ActionButton>
      <ActionButton size="sm" variant="danger" onClick={() => answer('deny')}>
        {deny}
      </ActionButton>
    </div>
  )
}
