import { TriangleAlert } from 'lucide-react'
import { type ReactNode, Suspense } from 'react'
import type { Place } from '../../slots/openable.ts'
import { ActionButton } from './buttons.tsx'
import { ErrorBoundary } from './ErrorBoundary.tsx'

interface GuardProps {
  /** Stands there after a failure; a short note when absent. */
  fallback?: ReactNode
  /** When this changes after a failure, the children get another try. */
  retryOn?: unknown
  children: ReactNode
}

/** What fails inside, or is still loading, takes nothing else off the screen. */
export function Guard({ fallback = <FaultNote />, retryOn, children }: GuardProps) {
  return (
    <ErrorBoundary fallback={fallback} retryOn={retryOn}>
      <Suspense>{children}</Suspense>
    </ErrorBoundary>
  )
}

/** The guard of a whole column, panel, dialog or tab, which has room to say what to do. */
export function GuardedPlace({ view: View }: { view: Place | undefined }) {
  return <Guard fallback={<Fault />}>{View && <View />}</Guard>
}

export function FaultNote() {
  return (
    <span className="fault-note" role="note">
      <TriangleAlert /> This could not be shown.
    </span>
  )
}

export function Fault() {
  return (
    <div className="fault" role="alert">
      <strong>This part of the window could not be shown.</strong>
      <p>Your chats and files are safe. Reloading the window usually brings it back.</p>
      <ActionButton size="sm" onClick={() => location.reload()}>
        Reload
      </ActionButton>
    </div>
  )
}
