import type { Session } from './protocol.ts'

/** A link would take the file's place. As one to a new window, it is reported to the program instead. */
const LINKS_LEAD_OUT = `for (const link of document.querySelectorAll(':any-link:not([href^="#"])'))
  link.setAttribute('target', '_blank')`

/**
 * No script runs in a frame that shows a stored file, the page script neither. It does in a world of its own,
 * if that has a policy of its own. That takes a moment after the frame has loaded, for which `waitFor` is called.
 */
export function watchFileFrames(
  session: Session,
  origin: string,
  pageScript: string,
  waitFor: (entered: Promise<void>) => void,
): void {
  const loading = new Set<string>()
  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.url.startsWith(`${origin}/api/files/`)) loading.add(frame.id)
  })
  session.on('Page.frameStoppedLoading', ({ frameId }) => {
    // The frame may have gone meanwhile.
    if (loading.delete(frameId)) waitFor(enter(frameId).catch(() => {}))
  })

  async function enter(frameId: string): Promise<void> {
    const world = { frameId, worldName: 'file', contentSecurityPolicy: "default-src 'none'" }
    const { executionContextId: contextId } = await session.send('Page.createIsolatedWorld', world)
    await session.send('Runtime.evaluate', { contextId, expression: `${LINKS_LEAD_OUT};${pageScript}` })
  }
}
