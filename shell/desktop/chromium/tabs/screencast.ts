import { EventEmitter, once } from 'node:events'
import type { LivePicture } from '../../../../common/browser.ts'
import type { Session } from '../protocol.ts'

const QUALITY = 80
/** How long a request waits for the page to change. */
const PATIENCE = 2000
/** The engine stops making pictures when nobody has asked for one for so long. */
const UNWATCHED = 2 * PATIENCE

/** Pictures of a page as it changes, made only while somebody asks for them. */
export function screencast(session: Session): (after: number) => Promise<LivePicture> {
  let last: LivePicture = { number: 0 }
  const news = new EventEmitter()
  let unwatched: NodeJS.Timeout | undefined

  session.on('Page.screencastFrame', ({ data, sessionId, metadata }) => {
    session.send('Page.screencastFrameAck', { sessionId }).catch(() => {})
    last = { number: last.number + 1, jpeg: data, width: metadata.deviceWidth }
    news.emit('picture')
  })

  function stop(): void {
    clearTimeout(unwatched)
    unwatched = undefined
    last = { number: last.number }
    session.send('Page.stopScreencast').catch(() => {})
  }

  return async (after) => {
    // While a page gives way to the next the engine refuses; the next request tries again.
    if (!unwatched) session.send('Page.startScreencast', { format: 'jpeg', quality: QUALITY }).catch(stop)
    clearTimeout(unwatched)
    unwatched = setTimeout(stop, UNWATCHED).unref()
    if (!last.jpeg || last.number === after) {
      await once(news, 'picture', { signal: AbortSignal.timeout(PATIENCE) }).catch(() => {})
    }
    return last.number === after ? { number: after } : last
  }
}
