import { joinLine, type Waiter } from '../../common/limits.ts'
import type { ModelRef } from '../../common/models/models.ts'
import { MINUTE } from '../../common/time.ts'
import { isUrgent } from '../system/background.ts'

/** So many requests to free models the router takes in a minute, until it names another number. */
const USUAL = 20
const LOOK_EVERY = 250

/** The router counts its free variants of models together, and also its own choice among them. Others just cost nothing. */
export const isCounted = ({ provider, id }: ModelRef) => provider === 'openrouter' && /[:/]free$/.test(id)

/** What waits for a place, and for whom: the web user, or nobody for the host. */
type Place = Waiter & { owner?: string | null }

/**
 * The line before the free models of one key, which the router counts anew with each minute of the clock. Once it has
 * refused a request, all wait for the next minute, people first. Where others ask too, what somebody does not sit and
 * wait for leaves them half of what is left of each minute, and more where they have asked more.
 */
export class RateLimit {
  /** How long the router counts before it begins anew. */
  span = MINUTE
  #limit = USUAL
  #endsAt = 0
  #isFull = false
  /** More wait than the router takes: nobody is sent only to be refused. */
  #isScarce = false
  #taken = 0
  /** Who has asked in this minute, and in the one before: one entry for each request. */
  #asked: Place['owner'][] = []
  #askedBefore: Place['owner'][] = []
  #line: Place[] = []
  #timer: NodeJS.Timeout | undefined

  /** Resolves when a request may be sent. */
  enter(owner?: string | null, signal?: AbortSignal): Promise<void> {
    return new Promise((resolve, reject) => {
      const stop = () => {
        this.#line.splice(this.#line.indexOf(place), 1)
        reject(new Error('aborted'))
      }
      const go = () => {
        signal?.removeEventListener('abort', stop)
        resolve()
      }
      const place: Place = Object.assign(go, { owner })
      if (signal?.aborted) return reject(new Error('aborted'))
      signal?.addEventListener('abort', stop, { once: true })
      joinLine(this.#line, place, isUrgent())
      // Thousands of agents may come at once: where some wait already, the next look is theirs.
      if (place.isUrgent || this.#line.length === 1) this.#letGo()
    })
  }

  /** The router has refused a request, and counts anew from then on. */
  hold({ until, limit = this.#limit }: { until: number; limit?: number }): void {
    this.#countAnew()
    this.#endsAt = until
    this.#isFull = true
    this.#limit = limit
  }

  /** For how many milliseconds a request may have to wait that comes now. */
  pauseFor(owner?: string | null): number {
    this.#countAnew()
    return this.#hasRoom({ owner, isUrgent: isUrgent() }) ? 0 : this.#endsAt - Date.now()
  }

  #letGo(): void {
    this.#countAnew()
    this.#line = this.#line.filter((place) => !this.#take(place))
    if (!this.#line.length || this.#timer) return
    this.#timer = setTimeout(() => {
      this.#timer = undefined
      this.#letGo()
    }, LOOK_EVERY).unref()
  }

  #take(place: Place): boolean {
    if (!this.#hasRoom(place)) return false
    this.#taken++
    if (place.isUrgent) this.#asked.push(place.owner)
    place()
    return true
  }

  get #isClosed(): boolean {
    return this.#isFull || (this.#isScarce && this.#taken >= this.#limit)
  }

  #hasRoom({ owner, isUrgent }: Pick<Place, 'owner' | 'isUrgent'>): boolean {
    if (this.#isClosed) return false
    const ofOthers = (asked: Place['owner'][]) => asked.filter((other) => other !== owner).length
    const inMinute = isUrgent ? 0 : Math.max(ofOthers(this.#asked), ofOthers(this.#askedBefore))
    if (!inMinute) return true
    const left = (this.#endsAt - Date.now()) / this.span
    const kept = Math.floor(left * Math.max(inMinute, this.#limit / 2))
    return this.#taken + kept < this.#limit
  }

  #countAnew(): void {
    const late = Date.now() - this.#endsAt
    if (late < 0) return
    const isNext = late < this.span
    this.#isScarce = isNext && (this.#isFull || (this.#isScarce && this.#line.length > 0))
    this.#askedBefore = isNext ? this.#asked : []
    this.#asked = []
    this.#endsAt += (Math.floor(late / this.span) + 1) * this.span
    this.#taken = 0
    this.#isFull = false
  }
}
