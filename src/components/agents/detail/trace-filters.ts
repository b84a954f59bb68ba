import type { TraceSpan } from '../../../../common/agents/trace.ts'

export const traceFilters = {
  All: () => true,
  Tools: ({ type }) => type === 'tool' || type === 'model',
  Thinking: ({ type }) => type === 'reasoning',
  Errors: ({ category }) => category === 'errors',
  Approvals: ({ category }) => category === 'approvals',
  Browser: ({ name }) => name.startsWith('browser_'),
  PC: ({ category }) => category === 'pc',
} satisfies Record<string, (span: TraceSpan) => boolean>

export type TraceFilter = keyof typeof traceFilters

export function filterSpans(spans: TraceSpan[], filter: TraceFilter, search: string): TraceSpan[] {
  const wanted = search.trim().toLowerCase()
  const isFound = ({ label, name, type, argsSummary, resultSummary }: TraceSpan) =>
    [label, name, type, argsSummary, resultSummary].join(' ').toLowerCase().includes(wanted)
  return spans.filter((span) => traceFilters[filter](span) && isFound(span))
}
