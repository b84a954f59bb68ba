import { createParser } from 'eventsource-parser'
import { isThisPc } from './this-pc.ts'

/**
 * "reconnected" comes before "open" when the stream opens again after a failure: what happened meanwhile
 * is not told again. "refused" is the last word: the token belongs to an earlier start of the program.
 */
export type StreamState = 'open' | 'closed' | 'reconnected' | 'refused'

export interface StreamListener {
  event(name: string, data: string): void
  state(state: StreamState): void
}

const RETRY_STEP = 400
const MAX_RETRY = 5000
const UNAUTHORIZED = 401

/** Keeps one event stream open until the returned function is called. */
export function followEvents(token: string | undefined, listener: StreamListener): () => void {
  const end = new AbortController()
  let failures = 0

  async function follow(): Promise<void> {
    const response = await fetch('/api/events', {
      headers: token ? { 'x-brennic-token': token } : {},
      // Otherwise the browser writes the endless reply into its cache.
      cache: 'no-store',
      signal: end.signal,
    })
    // On this PC only the launch token opens the door; elsewhere a front end does, and may change its mind.
    if (response.status === UNAUTHORIZED && (token || isThisPc)) {
      end.abort()
      return listener.state('refused')
    }
    if (!response.ok) throw new Error(`HTTP ${response.status}`)
    if (failures) listener.state('reconnected')
    failures = 0
    listener.state('open')
    const parser = createParser({ onEvent: ({ event = 'message', data }) => listener.event(event, data) })
    const texts = response.body!.pipeThrough(new TextDecoderStream()).getReader()
    for (let read = await texts.read(); !read.done; read = await texts.read()) parser.feed(read.value)
  }

  async function keepFollowing(): Promise<void> {
    // Every end is a failure: the server never ends the stream by itself.
    await follow().catch(() => {})
    if (end.signal.aborted) return
    failures++
    listener.state('closed')
    setTimeout(keepFollowing, Math.min(MAX_RETRY, RETRY_STEP * failures))
  }

  void keepFollowing()
  return () => end.abort()
}
