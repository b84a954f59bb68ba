import { useState } from 'react'
import type { DiagnosticsRun } from '../../../common/diagnostics.ts'
import { useAppStore } from '../../store/store.ts'
import { SettingsSection } from '../settings/SettingsSection.tsx'
import { ActionButton } from '../widgets/buttons.tsx'
import { formatLocalDateTime } from '../widgets/date-time.ts'
import { download } from '../widgets/download.ts'
import { ErrorLine } from '../widgets/ErrorLine.tsx'
import { SwitchRow } from '../widgets/fields.tsx'
import { Spinner } from '../widgets/marks.tsx'
import { useCopy } from '../widgets/use-copy.ts'
import { CheckRow } from './CheckRow.tsx'
import { countsSentence, diagnosticsReportMarkdown, groupsOf } from './results.ts'
import { Summary } from './Summary.tsx'
import { useSelfTest } from './use-self-test.ts'
import './diagnostics.css'

const COPIED_FOR = 2000

/** Runs the self-test, and shows what works, what does not, and where to mend it. */
export function DiagnosticsSettings() {
  const { history, failureLog, phase, error, load, start } = useSelfTest()
  const [includeModelPing, setIncludeModelPing] = useState(false)
  const [run, ...previous] = history
  const isRunning = phase === 'running'
  return (
    <>
      <SettingsSection
        title="Self-test diagnostics"
        desc="About 18 real checks across your models, this PC, media, voice, vault, connectors and web link. Takes about 10 seconds."
      >
        <Summary phase={phase} history={history} />
        <ErrorLine text={error} />
        <div className="actions">
          <ActionButton variant="primary" disabled={phase !== 'idle'} onClick={() => start(includeModelPing)}>
            {isRunning && <Spinner />}
            {isRunning ? 'Running…' : 'Run self-test'}
          </ActionButton>
          <CopyReport run={isRunning ? undefined : run} />
          <ActionButton
            variant="ghost"
            aria-label="Reload last run"
            disabled={phase !== 'idle'}
            onClick={load}
          >
            Reload
          </ActionButton>
        </div>
        <SwitchRow
          label="Send a tiny test message"
          description="Off by default (nothing is spent). On sends one tiny Divazud Adevo message to prove replies work."
          checked={includeModelPing}
          onChange={setIncludeModelPing}
        />
        {failureLog && (
          <p className="text-muted">
            What failed while the program ran can be read in{' '}
            <code className="wrap-anywhere select-all">{failureLog}</code>
          </p>
        )}
      </SettingsSection>
      {run &&
        groupsOf(run).map(({ title, checks }) => (
          <SettingsSection key={title} title={title} right={isRunning && <Spinner />}>
            <ul className="diagnostics-checks">
              {checks.map((check) => (
                <CheckRow key={check.id} check={check} />
              ))}
            </ul>
          </SettingsSection>
        ))}
      {previous.length > 0 && <PreviousRuns runs={previous} />}
    </>
  )
}

function CopyReport({ run }: { run?: DiagnosticsRun }) {
  const [isCopied, copy] = useCopy(COPIED_FOR)
  const { toast } = useAppStore.getState()

  async function handOver(report: string): Promise<void> {
    if (await copy(report)) return toast('Report copied. It has no secrets.', 'ok')
    download('brennic-ai-diagnostics.md', report)
    toast('Report downloaded (clipboard was not available). It has no secrets.', 'ok')
  }

  return (
    <ActionButton disabled={!run} onClick={() => handOver(diagnosticsReportMarkdown(run!))}>
      {isCopied ? 'Report copied' : 'Copy report'}
    </ActionButton>
  )
}

function PreviousRuns({ runs }: { runs: DiagnosticsRun[] }) {
  return (
    <SettingsSection title="Previous runs">
      <ul className="settings-list diagnostics-runs">
        {runs.map(({ at, counts }) => (
          <li key={at}>
            <span>{formatLocalDateTime(at)}</span>
            <bdi className="text-muted">{countsSentence(counts)}</bdi>
          </li>
        ))}
      </ul>
    </SettingsSection>
  )
}
