import { ListChecks } from 'lucide-react'
import type { ResearchState } from '../../../common/research.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Field, textInput } from '../widgets/fields.tsx'
import { useKeptState } from '../widgets/kept-state.ts'
import type { ResearchActions } from './actions.ts'

interface PlanApprovalProps {
  report: ResearchState
  /** The plan's questions, a line each. */
  planned: string
  actions: ResearchActions
}

export function PlanApproval({ report, planned, actions }: PlanApprovalProps) {
  const [text, setText, forget] = useKeptState(`plan ${report.id} ${planned}`, planned)
  const isBusy = !!actions.busy
  return (
    <section className="card stack research-plan" data-tone="warn" aria-label="Research plan approval">
      <div>
        <h3 className="actions">
          <ListChecks /> Approve the research plan
        </h3>
        <p className="note">
          Nothing is researched until you approve. Edit the questions, then approve — or cancel.
        </p>
      </div>
      <Field label="Plan questions (one per line)">
        <textarea {...textInput(text, setText)} rows={4} dir="auto" aria-label="Plan questions" />
      </Field>
      <footer className="actions">
        <ActionButton
          size="sm"
          variant="primary"
          disabled={isBusy}
          onClick={async () => (await actions.approve(report, text)) && forget()}
        >
          Approve plan
        </ActionButton>
        <ActionButton size="sm" variant="ghost" disabled={isBusy} onClick={() => actions.cancel(report)}>
          Cancel
        </ActionButton>
      </footer>
    </section>
  )
}
