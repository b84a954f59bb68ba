import type { Protocol } from 'devtools-protocol'
import type { Session } from '../protocol.ts'

const READS = ['GET', 'HEAD', 'OPTIONS']
/** Bytes of what a request sends, enough to find the text of a field in it. */
const LONGEST_BODY = 100_000

/** The page's own frame, and what its fields hold. */
interface Form {
  frameId: string
  typed: string[]
}

/**
 * Scripts send forms in many ways: by a script tag, a picture's address or a beacon, too. What a page sends that
 * way only to be counted, or opens in a frame to see whether there is a person, holds nothing of what was typed.
 */
function isSending(event: Protocol.Network.RequestWillBeSentEvent, { frameId, typed }: Form): boolean {
  const { type = 'Other', request } = event
  if (type === 'Document' && event.frameId === frameId) return true
  if (['Document', 'XHR', 'Fetch'].includes(type) && !READS.includes(request.method)) return true
  const sent = `${request.url}\n${request.postData ?? ''}`
  return typed.some((text) => sent.includes(text))
}

/** Notices from now on when a page sends a form, or what its scripts send in its place. */
export async function watchSending(sessions: Set<Session>, form: Form) {
  const watch = {
    hasSent: false,
    end() {
      for (const session of sessions) {
        session.off('Network.requestWillBeSent', hear)
        session.off('Network.webSocketFrameSent', hearSocket)
        session.send('Network.disable').catch(() => {})
      }
    },
  }
  const hear = (event: Protocol.Network.RequestWillBeSentEvent) => {
    watch.hasSent ||= isSending(event, form)
  }
  const hearSocket = ({ response }: Protocol.Network.WebSocketFrameSentEvent) => {
    watch.hasSent ||= form.typed.some((text) => response.payloadData.includes(text))
  }
  for (const session of sessions) {
    session.on('Network.requestWillBeSent', hear)
    session.on('Network.webSocketFrameSent', hearSocket)
  }
  const limits = { maxTotalBufferSize: 0, maxPostDataSize: LONGEST_BODY }
  await Promise.allSettled(Array.from(sessions, (session) => session.send('Network.enable', limits)))
  return watch
}
