import type { Protocol } from 'devtools-protocol'
import type { Session } from '../protocol.ts'
import { hearNetwork } from './network.ts'

/** What scripts ask for, and scripts that are loaded once they are needed. */
const ASKED = ['XHR', 'Fetch', 'Script']
/** Milliseconds in which a page shows what has come, or asks for more because of it. */
const SHOWN = 150

/** A counter or the time in an address makes no other question of it. */
const questionOf = ({ url, postData = '' }: { url: string; postData?: string }) =>
  `${url.split('?')[0]} ${postData.replace(/\d+/g, '')}`

/**
 * Notices from now on what the page asks of servers. What it asks once more after an answer is only to hear of news, which
 * may take for ever, and so is what has no answer at the end: `news` keeps it for the next time.
 */
export async function watchAnswers(sessions: Set<Session>, ownFrame: string, news: Set<string>) {
  /** What each request asks, by its id. */
  const awaited = new Map<string, string>()
  const answered = new Set<string>()
  let lastCame = 0
  let isOver = false
  const came = (requestId: string) => {
    if (awaited.delete(requestId)) lastCame = Date.now()
  }
  const stop = await hearNetwork(sessions, {
    'Network.requestWillBeSent'({
      requestId,
      type,
      frameId,
      request,
    }: Protocol.Network.RequestWillBeSentEvent) {
      // Nobody hears the answers to a page that is being left.
      if (type === 'Document' && frameId === ownFrame) awaited.clear()
      const question = questionOf(request)
      const isNews = answered.has(question) || news.has(question)
      if (ASKED.includes(type ?? '') && !isNews && !isOver) awaited.set(requestId, question)
    },
    'Network.responseReceived'({ requestId, response }) {
      answered.add(awaited.get(requestId) ?? questionOf(response))
      came(requestId)
    },
    'Network.loadingFailed': ({ requestId }) => came(requestId),
  })
  return {
    get areDue() {
      return awaited.size > 0 || Date.now() - lastCame < SHOWN
    },
    async end(patience?: () => Promise<unknown>) {
      isOver = true
      if (awaited.size) await patience?.()
      for (const question of awaited.values()) news.add(question)
      stop()
    },
  }
}
