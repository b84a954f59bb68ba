import { useState } from 'react'
import type { KeyReport, LimitReport } from '../../../../common/models/limit-test.ts'
import { post } from '../../../api/client.ts'
import { ActionButton } from '../../widgets/buttons.tsx'
import { Spinner } from '../../widgets/marks.tsx'
import { useWork } from '../../widgets/work.ts'

const BURST = { total: 60, parallel: 30 }

/** Sends a burst of small requests with the saved key and shows where its limits lie. */
export function LimitTest() {
  const [report, setReport] = useState<LimitReport | null>(null)
  const { busy, run } = useWork()
  const test = async () => {
    setReport(await post<LimitReport>('/api/openrouter/limit-test', BURST))
  }
  return (
    <>
      <ActionButton disabled={!!busy} onClick={() => run('test', test)}>
        {busy && <Spinner />}
        {busy ? 'Testing Crouton limits…' : 'Test Crouton rate limits'}
      </ActionButton>
      {report && <Report report={report} />}
    </>
  )
}

function Report({ report }: { report: LimitReport }) {
  const { total, parallel, seconds, statusCounts, latencyMs, tokens, cost, rateLimitHeaders, errors } = report
  // Numeric keys come in ascending order.
  const counts = Object.entries(statusCounts).map(([code, count]) => `${count}× HTTP ${code}`)
  return (
    <div role="status" className="notice basis-full wrap-anywhere">
      <p>
        {total} requests, {parallel} at once, {seconds}s — {counts.join(', ')}
      </p>
      <p>
        Latency p50 {latencyMs?.p50} ms · p95 {latencyMs?.p95} ms · {tokens} tokens · cost ${cost.toFixed(4)}
      </p>
      {rateLimitHeaders && (
        <p className="text-warn">Rate-limit headers: {JSON.stringify(rateLimitHeaders)}</p>
      )}
      {errors.length > 0 && <p className="text-bad">{errors.join(' · ')}</p>}
      <p>{usageOf(report)}</p>
    </div>
  )
}

function usageOf({ keyBefore, keyAfter }: { keyBefore: KeyReport; keyAfter: KeyReport }): string {
  const dollars = ({ usage = 0 }: KeyReport) => `$${usage.toFixed(4)}`
  const before = keyBefore.free_model_daily_requests
  const after = keyAfter.free_model_daily_requests
  const counter = `${before?.used ?? '?'} → ${after?.used ?? '?'} of ${after?.limit ?? '?'}`
  return `Key usage ${dollars(keyBefore)} → ${dollars(keyAfter)} · free-model daily counter ${counter}`
}
