import type { RecoveryCard } from '../../../common/recovery.ts'
import { WINDOW_EVENTS } from '../../constants.ts'
import { canOpen } from '../../slots/openable.ts'
import { panels } from '../../slots/panels.ts'
import { settingsTabs } from '../../slots/settings.ts'
import { isLimitedWebUser } from '../../store/start.ts'
import type { AppState } from '../../store/state.ts'
import { useAppStore } from '../../store/store.ts'
import { isAnswered, sendWindowEvent } from '../widgets/window-events.ts'

interface Place {
  /** Whether the place is there, and for this person. */
  isOffered(web: AppState['web']): boolean
  open(): void
}

const settingsTab = (tab: string): Place => ({
  isOffered: (web) =>
    canOpen(
      settingsTabs.find(({ id }) => id === tab),
      web,
    ),
  open: () => useAppStore.getState().setUi({ settings: true, settingsTab: tab, settingsSection: undefined }),
})

type Action = NonNullable<RecoveryCard['deepLink']>['action']

/** Where the cause of a failure can be put right. */
const PLACES: Record<Action, Place> = {
  'open-browser': {
    isOffered: (web) => canOpen(panels.browser, web),
    open: () => useAppStore.getState().setUi({ right: 'browser' }),
  },
  'open-media': {
    isOffered: () => isAnswered(WINDOW_EVENTS.toggleMedia),
    open: () => sendWindowEvent(WINDOW_EVENTS.toggleMedia),
  },
  'open-vault': settingsTab('apps'),
  // The card that links this PC stands on the same tab, for its owner.
  'open-weblink': { ...settingsTab('accounts'), isOffered: (web) => !isLimitedWebUser(web) },
  'open-accounts': settingsTab('accounts'),
}

/** Cards of other versions may name a place that this one does not know. */
export const placeToFix = (action: string): Place => PLACES[action as Action] ?? PLACES['open-accounts']
