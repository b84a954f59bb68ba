import type { ModelRef } from '../../common/models/models.ts'
import type { RecoveryCard } from '../../common/recovery.ts'
import { MINUTE } from '../../common/time.ts'
import { isUrgent } from '../system/background.ts'
import type { ModelError } from './model-error.ts'
import type { Models } from './models.ts'

export const ATTEMPTS = 8
/** Calls that failed together do not come back together. */
const SPREAD = { from: 0.7, to: 1.3 }
/**
 * What passes by itself counts as no attempt for so long: a network or a local server that is down, and the router's
 * pause for all.
 */
const PATIENCE = 30 * MINUTE
/** Asking a local server costs nothing, and whoever has started it wants to see it at work. */
const LONGEST_LOCAL_WAIT = 15_000
/** Where a thousand wait, their asking would keep this PC busy: so long lies between one and the next. */
const APART = 100

/** Whether a call outlasts a server that is away. The person at the screen wants to hear of it instead. */
export const canWait = ({ isPatient }: { isPatient?: boolean }): boolean => isPatient || !isUrgent()

/** The attempts of one call, and how long it waits before the next. */
export class Attempts {
  count = 1
  #models: Models
  #canWait: boolean
  #waits = 0
  #startedAt = Date.now()

  constructor(models: Models, canWait: boolean) {
    this.#models = models
    this.#canWait = canWait
  }

  /** Milliseconds, or nothing when another attempt would not help. The line before the router lets its own go. */
  waitAfter(
    { status, retryable, retryAfter, pause, isOffline }: Partial<ModelError>,
    { kind }: RecoveryCard,
    ref: ModelRef,
  ): number | 'in line' | undefined {
    const { provider } = ref
    const isPaused = !!pause && pause.until > Date.now()
    // Without a network no agent can do anything about it. The person can.
    const passes = isPaused || (isOffline && this.#canWait)
    const counts = !passes || Date.now() - this.#startedAt > PATIENCE
    // Where the end of a limit is named, what else is said of money or of days is an offer.
    const isLasting = !isPaused && kind === 'permanent' && (!!status || provider === 'local')
    if (!retryable || isLasting || (counts && this.count === ATTEMPTS)) return

    if (counts) this.count++
    if (isPaused) {
      this.#models.routerLine(ref).hold(pause)
      return 'in line'
    }
    const spread = SPREAD.from + (SPREAD.to - SPREAD.from) * Math.random()
    const isLocalAway = isOffline && provider === 'local'
    const longest = isLocalAway ? Math.max(LONGEST_LOCAL_WAIT, this.#models.waiting * APART) : Infinity
    return retryAfter ?? Math.min(this.#models.retryDelay(this.#waits++), longest) * spread
  }
}
