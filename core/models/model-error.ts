import type { Usage } from '../../common/models/models.ts'
import type { Failure, RecoveryCard } from '../../common/recovery.ts'

/** There were too many requests in this minute. */
interface Pause {
  /** From this time on the router takes some again. */
  until: number
  /** How many it takes until it counts anew, where it says so. */
  limit?: number
}

interface Details {
  status?: number
  retryable?: boolean
  retryAfter?: number
  pause?: Pause
  isOffline?: boolean
  hasBegun?: boolean
  usage?: Usage
}

/** A model call that failed, with a sentence for the person. */
export class ModelError extends Error {
  /** The HTTP status of a refusal. */
  status: number | undefined
  /** Another attempt may help. */
  retryable: boolean
  /** Milliseconds that the provider asked to wait. */
  retryAfter: number | undefined
  pause: Pause | undefined
  /** The request did not leave this PC's network. */
  isOffline: boolean
  /** The model had begun to answer. */
  hasBegun: boolean
  /** What the attempt used up before it failed. */
  usage: Usage | undefined
  recovery?: RecoveryCard

  constructor(message: string, details: Details = {}) {
    super(message)
    this.status = details.status
    this.retryable = !!details.retryable
    this.retryAfter = details.retryAfter
    this.pause = details.pause
    this.isOffline = !!details.isOffline
    this.hasBegun = !!details.hasBegun
    this.usage = details.usage
  }
}

/** What the card of a failed answer takes from the model call: how long to wait, whom to blame, and how far it came. */
export function providerFacts(
  error: unknown,
): Pick<Failure, 'provider' | 'status' | 'retryAfterMs' | 'hasBegun'> {
  const { recovery, hasBegun } = (error ?? {}) as Partial<ModelError>
  const { provider, status, retryAfterMs } = recovery ?? {}
  // What a local server says, such as that the memory is too small, tells more than its status.
  return { provider, retryAfterMs, hasBegun, ...(provider !== 'local' && { status }) }
}
