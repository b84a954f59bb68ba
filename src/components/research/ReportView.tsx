import { ArrowLeft } from 'lucide-react'
import { useMemo, useState } from 'react'
import { claimCount, type ResearchReportDetail, reportSources } from '../../../common/research.ts'
import { countNoun } from '../../../common/text.ts'
import { MessageMarkdown } from '../reply/MessageMarkdown.tsx'
import { ActionButton, IconButton } from '../widgets/buttons.tsx'
import { Spinner } from '../widgets/marks.tsx'
import { PanelHeader } from '../widgets/SidePanel.tsx'
import { exportReport, type ResearchActions } from './actions.ts'
import { Contents } from './Contents.tsx'
import { PlanApproval } from './PlanApproval.tsx'
import { Progress } from './Progress.tsx'
import { SourceCard } from './SourceCard.tsx'

interface ReportViewProps {
  report: ResearchReportDetail
  actions: ResearchActions
  onBack(): void
}

export function ReportView({ report, actions, onBack }: ReportViewProps) {
  const { id, name, status, stage, version, sources, approvalId, plan, diff, dossier } = report
  const [sourceNumber, setSourceNumber] = useState<number>()
  const source = dossier.find(({ n }) => n === sourceNumber)
  const citations = useMemo(() => reportSources(dossier), [dossier])
  const isRunning = status === 'running'
  const isRefreshing = actions.busy === `refresh-${id}`
  const planned = plan?.questions.join('\n') ?? ''

  return (
    <aside className="side research" aria-label="Deep research report" tabIndex={-1}>
      <PanelHeader
        title={name}
        badge={
          <p className="note research-facts">
            {status} · version {version} · {countNoun(sources, 'source')} · {claimCount(report)}
          </p>
        }
        before={
          <IconButton icon={ArrowLeft} className="flip" label="Back to library" autoFocus onClick={onBack} />
        }
        actions={
          <>
            <ActionButton
              size="sm"
              variant="ghost"
              aria-label="Refresh report"
              disabled={!!actions.busy || isRunning}
              onClick={() => actions.refresh(report)}
            >
              {isRefreshing && <Spinner />}
              {isRefreshing ? 'Refreshing…' : 'Refresh'}
            </ActionButton>
            <ActionButton
              size="sm"
              variant="ghost"
              aria-label="Export Markdown"
              onClick={() => exportReport(report, 'md')}
            >
              Export MD
            </ActionButton>
            <ActionButton size="sm" variant="ghost" onClick={() => exportReport(report, 'html')}>
              Export HTML
            </ActionButton>
          </>
        }
      />
      {isRunning && (stage === 'awaiting approval' || approvalId) && (
        <PlanApproval key={planned} {...{ report, planned, actions }} />
      )}
      <Progress run={report} />
      {diff && (
        <p className="notice research-diff" role="status">
          <strong>Refresh diff:</strong> added {listed(diff.added)}; removed {listed(diff.removed)}.
        </p>
      )}
      <Contents report={report} actions={actions} />
      <div className="card research-report">
        <MessageMarkdown
          text={report.report || '_No report yet._'}
          citations={citations}
          onCite={setSourceNumber}
        />
      </div>
      {source && <SourceCard key={source.n} source={source} onClose={() => setSourceNumber(undefined)} />}
    </aside>
  )
}

const listed = (urls: string[]) => urls.join(', ') || 'none'
