import type { Protocol } from 'devtools-protocol'
import type { Gate } from '../../web-view.ts'
import { linkBehind } from '../other-programs.ts'
import type { Connection } from '../protocol.ts'
import type { ChromiumView } from './view.ts'

type Paused = Protocol.Fetch.RequestPausedEvent

const WEB = /^(https?|about|data|blob):/i

/**
 * Every document, and whatever else the gate names, passes here before it is asked for: of each page, frame
 * and worker of the engine, and again after each redirect. `take` says whether it has taken a load for itself.
 */
export async function keepGate(
  connection: Connection,
  gate: Gate,
  views: ReadonlyMap<string, ChromiumView>,
  take: (frameId: string, url: string) => Promise<boolean>,
): Promise<void> {
  async function mayAsk({ request: { url, urlFragment = '' }, frameId, resourceType }: Paused) {
    const isDocument = resourceType === 'Document'
    if (isDocument && (await take(frameId, url + urlFragment))) return false
    const link = linkBehind(url)
    if (link) views.get(frameId)?.emit('link', link)
    if (link) return false
    if (await gate.mayOpen(url)) return true
    if (isDocument) views.get(frameId)?.emit('refused')
    return false
  }

  function mayFollow({ request, frameId, responseStatusCode = 0, responseHeaders = [] }: Paused) {
    const location = responseHeaders.find(({ name }) => name.toLowerCase() === 'location')?.value
    const next = location && Math.floor(responseStatusCode / 100) === 3 && URL.parse(location, request.url)
    if (!next || WEB.test(next.href)) return true
    views.get(frameId)?.emit('link', next.href)
    return false
  }

  connection.on('Fetch.requestPaused', async (paused) => {
    const { requestId, responseStatusCode, responseErrorReason } = paused
    const isAnswer = responseStatusCode !== undefined || responseErrorReason !== undefined
    const goesOn = isAnswer ? mayFollow(paused) : await mayAsk(paused).catch(() => false)
    // A load that is aborted leaves the page as it was.
    const verdict = goesOn
      ? connection.send('Fetch.continueRequest', { requestId })
      : connection.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    verdict.catch(() => {})
  })
  // Where nobody can sign in, a site that asks for a password shows the page with which it refuses.
  connection.on('Fetch.authRequired', ({ requestId, frameId, authChallenge: { source } }) => {
    const view = views.get(frameId)
    const isUnseen = source === 'Server' && view?.opensDialogs === false
    if (isUnseen) view.emit('signIn')
    const response = isUnseen ? 'CancelAuth' : 'Default'
    const answer = { requestId, authChallengeResponse: { response } } as const
    connection.send('Fetch.continueWithAuth', answer).catch(() => {})
  })
  await connection.send('Fetch.enable', {
    handleAuthRequests: true,
    patterns: [
      { resourceType: 'Document' },
      { resourceType: 'Document', urlPattern: 'http*', requestStage: 'Response' },
      ...gate.patterns.map((urlPattern) => ({ urlPattern })),
    ],
  })
}
