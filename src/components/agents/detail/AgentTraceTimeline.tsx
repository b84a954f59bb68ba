import { useEffect, useMemo, useRef, useState } from 'react'
import { type Agent, isActive } from '../../../../common/agents/agent.ts'
import type { AgentTrace, TraceSpan } from '../../../../common/agents/trace.ts'
import { clamp } from '../../../../common/numbers.ts'
import { ActionButton } from '../../widgets/buttons.tsx'
import { Chips, SearchBox } from '../../widgets/fields.tsx'
import { Badge, type BadgeTone } from '../../widgets/marks.tsx'
import { exportTrace } from '../commands.ts'
import { ReplayControls } from './ReplayControls.tsx'
import { filterSpans, type TraceFilter, traceFilters } from './trace-filters.ts'
import { useTrace } from './use-trace.ts'

const PAGE = 150
/** The least width of a step, in percent of its row: one that took no time is still seen. */
const LEAST_WIDTH = 0.6

interface AgentTraceTimelineProps {
  agent: Agent
  /** Hears which part the cursor stands on. */
  onHighlight(partIndex: number): void
}

/** Every step of one agent as a waterfall, to filter, search and replay. */
export function AgentTraceTimeline({ agent, onHighlight }: AgentTraceTimelineProps) {
  const trace = useTrace(agent)
  const isLive = isActive(agent)
  const [filter, setFilter] = useState<TraceFilter>('All')
  const [search, setSearch] = useState('')
  const [cursor, setCursor] = useState(0)
  const [pages, setPages] = useState(1)
  const spans = useMemo(() => filterSpans(trace.spans, filter, search), [trace, filter, search])
  const last = Math.max(0, spans.length - 1)
  if (cursor > last) setCursor(last)
  if (cursor >= pages * PAGE) setPages(Math.floor(cursor / PAGE) + 1)
  const current = spans.at(cursor)
  const hidden = spans.length - pages * PAGE

  const waterfall = useRef<HTMLFieldSetElement>(null)
  const index = current?.index
  useEffect(() => {
    if (index === undefined) return
    onHighlight(index)
    waterfall.current?.querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest' })
  }, [index, onHighlight])

  if (!trace.spans.length)
    return (
      <p className="empty">{isLive ? 'Timeline builds as the agent works.' : 'No timeline steps yet.'}</p>
    )
  return (
    <section className="card stack agents-card">
      <p className="note">
        {isLive && <span className="block">Running — the timeline grows as the agent works. </span>}
        Total {trace.durationMs} ms · {trace.spans.length} steps · {trace.totalTokens} tokens · $
        {trace.totalCost.toFixed(4)}
      </p>
      <fieldset className="stack" aria-label="Timeline filters">
        <div className="agents-chips">
          <Chips
            options={Object.keys(traceFilters) as TraceFilter[]}
            chosen={filter}
            onPress={(name) => setFilter(name)}
            nameOf={(name) => `Filter ${name}`}
          />
        </div>
        <div className="agents-bar">
          <SearchBox label="Search timeline spans" hint="Search spans" text={search} onChange={setSearch} />
          <ActionButton size="sm" aria-label="Export trace" onClick={() => exportTrace(agent.id)}>
            Export
          </ActionButton>
        </div>
      </fieldset>
      <ReplayControls cursor={cursor} count={spans.length} onMove={setCursor} />
      {!spans.length && <p className="empty">No spans match this filter.</p>}
      <fieldset ref={waterfall} className="agents-spans" aria-label="Timeline waterfall">
        {spans.slice(0, pages * PAGE).map((span, position) => (
          <SpanRow
            key={span.index}
            span={span}
            trace={trace}
            isCurrent={span === current}
            onPress={() => setCursor(position)}
          />
        ))}
      </fieldset>
      {hidden > 0 && (
        <button type="button" className="link" onClick={() => setPages(pages + 1)}>
          Show more spans ({hidden} not shown)
        </button>
      )}
      {current && (
        <p className="note">
          Now: {current.label} — {current.status}, {current.durationMs} ms
        </p>
      )}
    </section>
  )
}

interface SpanRowProps {
  span: TraceSpan
  trace: AgentTrace
  isCurrent: boolean
  onPress(): void
}

const STATUS_TONES: Record<string, BadgeTone | undefined> = {
  error: 'bad',
  denied: 'bad',
  awaiting_approval: 'warn',
  running: 'accent',
}

function SpanRow({ span, trace, isCurrent, onPress }: SpanRowProps) {
  const { label, type, status, durationMs, estimated } = span
  const percentOf = (ms: number) => (100 * ms) / Math.max(1, trace.durationMs)
  const start = clamp(percentOf(span.startedAt - trace.startedAt), 0, 100 - LEAST_WIDTH)
  const width = clamp(percentOf(durationMs), LEAST_WIDTH, 100 - start)
  const tone = STATUS_TONES[status]
  return (
    <button
      type="button"
      aria-label={`${label}, ${type}, status ${status}, ${durationMs} milliseconds`}
      aria-current={isCurrent || undefined}
      title={span.resultSummary || span.argsSummary}
      onClick={onPress}
    >
      <span className="truncate">{label}</span>
      <small className="note">
        {tone ? <Badge tone={tone}>{status}</Badge> : `${status} ·`} {durationMs} ms{estimated && ' (est.)'}
      </small>
      <span className="meter" data-tone={barTone(span)}>
        <i data-status={status} style={{ marginInlineStart: `${start}%`, width: `${width}%` }} />
      </span>
    </button>
  )
}

function barTone({ category, external, type }: TraceSpan): BadgeTone {
  if (category === 'errors') return 'bad'
  if (external) return 'cyan'
  return type === 'reasoning' ? 'warn' : 'accent'
}
