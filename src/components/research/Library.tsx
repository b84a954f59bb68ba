import { canContinue, claimCount, libraryOf, type ResearchState } from '../../../common/research.ts'
import { countNoun } from '../../../common/text.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { formatLocalDate } from '../widgets/date-time.ts'
import { Empty, Loading } from '../widgets/Empty.tsx'
import { ErrorLine } from '../widgets/ErrorLine.tsx'
import { Field, textInput } from '../widgets/fields.tsx'
import { Badge, type BadgeTone, Spinner } from '../widgets/marks.tsx'
import { SidePanel } from '../widgets/SidePanel.tsx'
import { exportReport, type ResearchActions } from './actions.ts'
import { Progress } from './Progress.tsx'

const TONES: Record<string, BadgeTone | undefined> = { done: 'ok', running: 'accent' }

interface LibraryProps {
  question: string
  actions: ResearchActions
  onQuestion(question: string | ((now: string) => string)): void
  onOpen(id: string): void
}

export function Library({ question, actions, onQuestion, onOpen }: LibraryProps) {
  const reports = libraryOf(Object.values(useAppStore((state) => state.research)))
  const isLoaded = useAppStore((state) => state.researchLoaded)
  const error = useAppStore((state) => state.researchError)
  const isStarting = actions.busy === 'start'

  async function start(): Promise<void> {
    if (await actions.start(question.trim())) onQuestion((now) => (now === question ? '' : now))
  }

  return (
    <SidePanel title="Research Library" className="research" closeLabel="Close research">
      <Field label="New deep research">
        <textarea
          {...textInput(question, onQuestion)}
          rows={2}
          dir="auto"
          aria-label="Research question"
          placeholder="What should we research? e.g. Is a balcony solar panel worth it facing east?"
        />
      </Field>
      <div>
        <ActionButton
          size="sm"
          variant="primary"
          aria-label="Start deep research"
          disabled={!question.trim() || !!actions.busy}
          onClick={start}
        >
          {isStarting && <Spinner />}
          {isStarting ? 'Starting…' : 'Start deep research'}
        </ActionButton>
      </div>
      <p className="note">
        You approve the plan before any research runs. Reports save here with numbered citations.
      </p>
      <ErrorLine text={error} />
      {!isLoaded && !error && !reports.length && <Loading>Loading…</Loading>}
      {isLoaded && !error && !reports.length && (
        <Empty title="No reports yet">
          Start a deep research above. Finished reports live here and can be reopened, refreshed or exported.
        </Empty>
      )}
      {reports.map((run) => (
        <ReportCard key={run.id} run={run} actions={actions} onOpen={() => onOpen(run.id)} />
      ))}
      <p className="note">
        Every citation resolves to a dossier entry whose excerpt is shown in the reader.
        <br />
        Sources record when they were seen and published; Refresh creates a new version.
      </p>
    </SidePanel>
  )
}

function ReportCard({
  run,
  actions,
  onOpen,
}: {
  run: ResearchState
  actions: ResearchActions
  onOpen(): void
}) {
  const { name, status, sources, version, startedAt } = run
  const isBusy = !!actions.busy
  return (
    <article className="card stack research-card" aria-label={`Report ${name}`}>
      <header>
        <button type="button" className="link" dir="auto" aria-label={`Open report ${name}`} onClick={onOpen}>
          {name}
        </button>
        <Badge tone={TONES[status]}>{status}</Badge>
      </header>
      <p className="note">
        {countNoun(sources, 'source')} · {claimCount(run)} · version {version} · {formatLocalDate(startedAt)}
      </p>
      <Progress run={run} />
      <footer className="actions">
        <ActionButton size="sm" onClick={onOpen}>
          Open
        </ActionButton>
        {canContinue(run) ? (
          <ActionButton
            size="sm"
            aria-label={`Continue ${name}`}
            disabled={isBusy}
            onClick={() => actions.goOn(run)}
          >
            Continue
          </ActionButton>
        ) : (
          <ActionButton
            size="sm"
            variant="ghost"
            aria-label={`Refresh ${name}`}
            disabled={isBusy || status === 'running'}
            onClick={() => actions.refresh(run)}
          >
            Refresh
          </ActionButton>
        )}
        <ActionButton
          size="sm"
          variant="ghost"
          aria-label={`Export Markdown for ${name}`}
          onClick={() => exportReport(run, 'md')}
        >
          Export
        </ActionButton>
        <ActionButton
          size="sm"
          variant="danger"
          className="ms-auto"
          aria-label={`Remove ${name}`}
          disabled={isBusy}
          onClick={() => actions.remove(run)}
        >
          Remove
        </ActionButton>
      </footer>
    </article>
  )
}
