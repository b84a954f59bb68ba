import type { App } from '../../common/app.ts'
import { joinLine, type Waiter } from '../../common/limits.ts'
import type { ModelRef } from '../../common/models/models.ts'
import { MINUTE } from '../../common/time.ts'
import { isUrgent } from '../system/background.ts'

/** So many requests to its free variants of models the router takes in a minute, until it names another number. */
const FREE_REQUESTS = 20
const LOOK_EVERY = 250

/** The router counts its free variants together, and also its own choice among them; any other model by itself. */
const isFreeVariant = ({ id }: ModelRef) => /[:/]free$/.test(id)

/** The line of a model on that key, for the host and for all organisations that use it. */
export function lineOf(host: App, key: string, ref: ModelRef): RateLimit {
  const isFree = isFreeVariant(ref)
  return host.models.routerLines.getOrInsertComputed(
    `${key} ${isFree ? '' : ref.id}`,
    () => new RateLimit((owner) => othersAreHere(host, key, owner), isFree ? FREE_REQUESTS : undefined),
  )
}

/** Whether others have windows open, and so may ask with that key at any time: the host beside a member, too. */
function othersAreHere({ events, models, web }: App, key: string, owner: Place['owner']): boolean {
  const isHostHere = !!owner && events.clients.size > 0 && models.orKey().key === key
  return isHostHere || !!web?.othersAreHere(key, owner)
}

/** What waits for a place, and for whom: the web user, or nobody for the host. */
interface Place {
  owner?: string | null
  isUrgent: boolean
}

interface Waiting extends Place {
  /** Of what nobody sits and waits for, each owner has one request in every round. */
  round: number
}

/**
 * A line before the router, which counts anew with each minute of the clock. Once it has refused a request, all wait for
 * the next minute, people first. While others have windows open, what nobody sits and waits for is spread over the
 * minute, so that whoever asks finds room; and owners take turns, so that no agent waits for a colleague's whole swarm.
 */
export class RateLimit {
  /** How long the router counts before it begins anew. */
  span = MINUTE
  /** How many it takes until then, where that is known: the usual number, until a refusal names another. */
  #limit: number | undefined
  /** When its minutes begin within ours. */
  #shift = 0
  #minute = 0
  #taken = 0
  #isFull = false
  /** More wait than the router takes: nobody is sent only to be refused. */
  #isScarce = false
  #line: Waiter<Waiting>[] = []
  #timer: NodeJS.Timeout | undefined
  #othersAreHere: (owner: Place['owner']) => boolean

  constructor(othersAreHere: (owner: Place['owner']) => boolean, usual?: number) {
    this.#othersAreHere = othersAreHere
    this.#limit = usual
  }

  /** Resolves when a request may be sent. */
  enter(owner?: string | null, signal?: AbortSignal): Promise<void> {
    const about = { owner, isUrgent: isUrgent(), round: this.#nextRound(owner) }
    const place = this.#line.findLastIndex((other) => other.isUrgent || other.round <= about.round) + 1
    const turn = joinLine(this.#line, about, signal, place)
    // Thousands of agents may come at once: where some wait already, the next look is theirs.
    if (about.isUrgent || this.#line.length === 1) this.#letGo()
    return turn
  }

  /** Behind the owner's own last request, else in the round that is next. */
  #nextRound(owner: Place['owner']): number {
    const waiting = ({ isUrgent }: Place) => !isUrgent
    const last = this.#line.findLast((other) => waiting(other) && (other.owner || '') === (owner || ''))
    return last ? last.round + 1 : (this.#line.find(waiting)?.round ?? 0)
  }

  /** The router has refused a request, and counts anew from then on. */
  hold({ until, limit = this.#limit }: { until: number; limit?: number }): void {
    this.#countAnew()
    this.#shift = until % this.span
    this.#minute = this.#now.minute
    this.#isFull = true
    this.#limit = limit
  }

  /** For how many milliseconds a request may have to wait that comes now. */
  pauseFor(owner?: string | null): number {
    this.#countAnew()
    return this.#hasRoom({ owner, isUrgent: isUrgent() }) ? 0 : this.#now.left
  }

  #letGo(): void {
    this.#countAnew()
    let waiting = 0
    for (const waiter of this.#line) if (!this.#take(waiter)) this.#line[waiting++] = waiter
    this.#line.length = waiting
    if (!this.#line.length || this.#timer) return
    this.#timer = setTimeout(() => {
      this.#timer = undefined
      this.#letGo()
    }, LOOK_EVERY).unref()
  }

  #take(waiter: Waiter<Waiting>): boolean {
    if (!this.#hasRoom(waiter)) return false
    this.#taken++
    waiter()
    return true
  }

  #hasRoom({ owner, isUrgent }: Place): boolean {
    const limit = this.#limit ?? Infinity
    if (this.#isFull || (this.#isScarce && this.#taken >= limit)) return false
    if (isUrgent || limit === Infinity || !this.#othersAreHere(owner)) return true
    return this.#taken + Math.floor((this.#now.left / this.span) * limit) < limit
  }

  /** The minute by its number, which a clock that was set changes too, and the milliseconds that are left of it. */
  get #now(): { minute: number; left: number } {
    const time = Date.now() - this.#shift
    return { minute: Math.floor(time / this.span), left: this.span - (time % this.span) }
  }

  #countAnew(): void {
    const { minute } = this.#now
    if (minute === this.#minute) return
    const isNext = minute === this.#minute + 1
    this.#isScarce = isNext && (this.#isFull || (this.#isScarce && this.#line.length > 0))
    this.#minute = minute
    this.#taken = 0
    this.#isFull = false
  }
}
