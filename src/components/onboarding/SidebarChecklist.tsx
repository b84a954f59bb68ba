import { useEffect } from 'react'
import { currentOnboarding } from '../../store/settings.ts'
import { useAppStore } from '../../store/store.ts'
import { GetStartedChecklist } from './GetStartedChecklist.tsx'
import { hasNewMedia, ONBOARDING_STEPS, type Progress } from './progress.ts'
import { noteDate, restartTour, useProgress } from './tour.ts'

/** The checklist, or the line that is left of it. Only here is written down what the person has done. */
export function SidebarChecklist() {
  const progress = useProgress()
  const chatId = useAppStore((state) => state.chatId)
  const unsaved = useAppStore((state) => {
    if (hasNewMedia(state)) return 'mediaAt'
    return progress.complete && !currentOnboarding(state).completedAt ? 'completedAt' : undefined
  })
  useEffect(() => {
    if (unsaved) noteDate(unsaved)
  }, [unsaved])
  return progress.show ? <GetStartedChecklist chatId={chatId} isFolded /> : <TourRestartPill {...progress} />
}

function TourRestartPill({ complete, doneCount }: Progress) {
  const label = `Get started ${complete ? 'complete' : `${doneCount}/${ONBOARDING_STEPS.length}`}`
  return (
    <button
      type="button"
      className="chip onboarding-pill"
      aria-label={`${label}, Restart tour`}
      onClick={() => restartTour().catch(() => {})}
    >
      <span>{label}</span>
      <span>Restart tour</span>
    </button>
  )
}
