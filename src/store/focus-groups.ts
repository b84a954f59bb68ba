import type { FocusGroupState } from '../../common/focus-groups.ts'
import { atStart, onEvents, type Slice } from './state.ts'
import { type RunsById, runsById, withRun } from './studies.ts'

interface FocusGroupsSlice {
  /** The latest word on each focus group's vote. */
  focusGroups: RunsById<FocusGroupState>
}

atStart({ take: (payload, state) => ({ focusGroups: runsById(payload.focusGroups, state.focusGroups) }) })
onEvents({
  focusgroup: (group, set) => set(({ focusGroups }) => ({ focusGroups: withRun(focusGroups, group) })),
})

export const focusGroups: Slice<FocusGroupsSlice> = () => ({ focusGroups: {} })
