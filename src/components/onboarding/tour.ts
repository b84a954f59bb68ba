import { useShallow } from 'zustand/react/shallow'
import { currentOnboarding, emptyOnboarding } from '../../store/settings.ts'
import { useAppStore } from '../../store/store.ts'
import { computeOnboarding } from './progress.ts'

export const useProgress = () => useAppStore(useShallow(computeOnboarding))

export function restartTour(): Promise<void> {
  const state = useAppStore.getState()
  const { mediaAt } = currentOnboarding(state)
  return state.saveSettings({ onboarding: { ...emptyOnboarding, startedAt: Date.now(), mediaAt } })
}

/** Notes a date of the tour; when that cannot be saved, the checklist stays as it was. */
export function noteDate(date: 'dismissedAt' | 'completedAt' | 'mediaAt'): void {
  const state = useAppStore.getState()
  state.saveSettings({ onboarding: { ...currentOnboarding(state), [date]: Date.now() } }).catch(() => {})
}
