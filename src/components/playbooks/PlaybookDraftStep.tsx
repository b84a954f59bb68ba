import { later } from '../../slots/later.ts'
import type { StepProps } from '../../slots/parts.ts'
import { useAppStore } from '../../store/store.ts'

const PlaybookDraftCard = later(() => import('./PlaybookDraftCard.tsx'), 'PlaybookDraftCard')

/** The card below a step that wrote a playbook, until the person has approved or rejected it. */
export function PlaybookDraftStep({ step }: StepProps) {
  const draftId = step.meta?.playbookDraft
  const draft = useAppStore(({ playbooks }) =>
    draftId ? playbooks.find(({ id, isDraft }) => isDraft && id === draftId) : undefined,
  )
  return draft && <PlaybookDraftCard playbook={draft} />
}
