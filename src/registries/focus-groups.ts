import { isVoteOpen } from '../../common/focus-groups.ts'
import { later } from '../slots/later.ts'
import { runStrips } from '../slots/runs.ts'

runStrips.add(400, {
  view: later(() => import('../components/focus-groups/FocusGroupStrip.tsx'), 'FocusGroupStrip'),
  hasRuns: ({ focusGroups }) => Object.values(focusGroups).some(isVoteOpen),
})
