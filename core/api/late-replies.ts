import type { IncomingMessage, ServerResponse } from 'node:http'
import type { App } from '../../common/app.ts'
import { StatusError } from '../../common/errors.ts'
import { isId } from '../../common/ids.ts'
import { HOUR } from '../../common/time.ts'
import { reply, send } from './reply.ts'

/** Milliseconds for which a request may hold its connection, of which a browser has six for all its windows. */
const AT_ONCE = 300
/** A page that slept, or lost its network, asks again when it is back. */
const KEPT = HOUR
const ACCEPTED = 202

interface LateReply {
  user?: string
  result: Promise<unknown>
  isDone: boolean
}

/**
 * Work that takes its time holds no connection: its request is answered with 202, an event tells when the reply is
 * there, and the page fetches it. The page names the reply ahead, since the event may overtake the 202.
 */
export class LateReplies {
  #events: App['events']
  #replies = new Map<string, LateReply>()

  constructor({ events }: App) {
    this.#events = events
  }

  /** Answers with the result, or with the promise of one. */
  async answer(req: IncomingMessage, res: ServerResponse, work: () => unknown, user?: string): Promise<void> {
    const result = Promise.try(work)
    const id = /^respond-async; reply=(.+)$/.exec(String(req.headers.prefer))?.[1]
    if (!isId(id) || (await isSoon(result))) return reply(req, res, await result)
    const late: LateReply = { user, result, isDone: false }
    this.#replies.set(id, late)
    void result
      .catch(() => {})
      .then(() => {
        late.isDone = true
        this.#events.emit('reply', { id, owner: user })
        setTimeout(() => this.#replies.delete(id), KEPT).unref()
      })
    send(res, ACCEPTED, {})
  }

  /** A reply stays after it was fetched: it may have been lost on its way. */
  async fetch(req: IncomingMessage, res: ServerResponse, id: string, user?: string): Promise<void> {
    const late = this.#replies.get(id)
    if (!late || late.user !== user)
      throw new StatusError(404, 'Brennic AI was restarted before this was done. Try again.')
    if (late.isDone) await reply(req, res, await late.result)
    else send(res, ACCEPTED, {})
  }
}

async function isSoon(result: Promise<unknown>): Promise<boolean> {
  let timer: NodeJS.Timeout
  const late = new Promise<boolean>((resolve) => {
    timer = setTimeout(resolve, AT_ONCE, false)
  })
  const soon = result.then(
    () => true,
    () => true,
  )
  return Promise.race([soon, late]).finally(() => clearTimeout(timer))
}
