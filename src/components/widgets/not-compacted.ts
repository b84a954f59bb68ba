/** By the reasons that the core gives. */
const REASONS: Record<string, string | undefined> = {
  'no-messages': 'nothing has been said yet',
  'nothing-to-compact': 'the latest turns always stay whole',
  'already-compacted': 'there is nothing new since the last time',
  'summary-failed': 'the summary failed, and nothing was changed',
  busy: 'an answer is being written',
}

/** Why a talk was left as it is. */
export function notCompacted(reason = ''): string {
  const why = REASONS[reason]
  return why ? `Not compacted: ${why}` : 'Not compacted'
}
