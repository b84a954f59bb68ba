import type { ReactNode } from 'react'
import type { ComingRetry } from '../../../common/chats/messages.ts'
import { useSecondsUntil } from '../widgets/hooks.ts'

interface PauseProps {
  retry?: ComingRetry
  hasBegun: boolean
  /** What else is to be said of the silence. */
  children?: ReactNode
}

/** Why nothing is being written: the model has yet to begin, or could not answer and is asked again. */
export function Pause({ retry, hasBegun, children }: PauseProps) {
  const seconds = useSecondsUntil(retry?.at)
  if (retry && seconds)
    return (
      <div className="text-muted" role="timer">
        <p>
          {retry.headline}. Retrying in {seconds}s, attempt {retry.attempt} of {retry.attempts}
        </p>
        {retry.said && <p>{retry.said}</p>}
      </div>
    )
  if (hasBegun) return children
  return (
    <div>
      <p className="shimmer" role="status">
        Working…
      </p>
      {children}
    </div>
  )
}
