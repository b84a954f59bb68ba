import { randomBytes } from 'node:crypto'
import { ARTIFACT_FRAME } from '../../../common/artifacts.ts'
import { errorText } from '../../../common/errors.ts'
import type { PageBridge } from '../desktop.ts'
import { watchFileFrames } from './file-frames.ts'
import type { TitleButtons } from './frame.ts'
import { handOnKeys } from './hand-on-keys.js'
import { prepareFrames } from './inner-frames.ts'
import { pageScript } from './page-script.js'
import type { Connection, Session } from './protocol.ts'

/**
 * What the engine does on these keys has no place in a program's window. The page may use any of them. Its search
 * for a text stays: it finds what a long chat has not drawn yet.
 */
const BROWSER_KEYS = [
  ...[...'DEHJKLNOPSTU'].map((letter) => `Control+${letter}`),
  ...[...'ABCDJMNOPQRT'].map((letter) => `Control+Shift+${letter}`),
  ...['Control+Shift+Delete', 'Control+F5', 'Shift+F5'],
  ...['Alt+D', 'Alt+E', 'Alt+F', 'Alt+Home', 'Alt+ArrowLeft', 'Alt+ArrowRight'],
  ...['F1', 'F6', 'F7', 'F10', 'F12'],
]

/** Milliseconds between two links that frames open: one click must not bring a hundred windows. */
const LINK_PAUSE = 1000

/** A call from the page, with the number that its answer carries; a report has none. */
type Call = [id: number, name: string, args: unknown[]]

/** What goes to the page: an answer, news for a listener of `brennicShell`, or an event of its window. */
export type Message =
  | { id: number; value?: unknown; error?: string }
  | { listener: string; value: unknown }
  | { event: string; value: unknown }

const secretName = () => `_${randomBytes(9).toString('hex')}`

/**
 * An artifact is promised to have no network, and an address can carry whatever was typed into it. A frame that
 * has loaded one stays marked: its script can change the address that the frame has now.
 */
function watchForArtifact(frame: Session): () => boolean {
  let hasHeldOne = false
  frame.on('Page.frameNavigated', ({ frame: { url } }) => {
    hasHeldOne ||= URL.parse(url)?.pathname === ARTIFACT_FRAME
  })
  return () => hasHeldOne
}

interface Options {
  connection: Connection
  targetId: string
  origin: string
  /** Without a bridge the page gets no `brennicShell`. */
  bridge?: PageBridge
  /** A frame that has loaded is not fit to be clicked before this. */
  waitForFrame(ready: Promise<void>): void
  /** What the page script itself reports. */
  reports: {
    key(key: 'quit' | 'reload'): void
    link(url: string): void
    titleBar(buttons: TitleButtons): void
  }
}

/**
 * Puts the page script into every document of the page and answers the interface: the top frame, at its
 * own origin. Returns what sends it a message.
 */
export async function bridgePage(session: Session, options: Options): Promise<(message: Message) => void> {
  const { targetId, origin, bridge, reports } = options
  const wire = secretName()
  const inlet = secretName()
  const source = `(${pageScript})(${JSON.stringify({
    origin,
    wire,
    inlet,
    browserKeys: BROWSER_KEYS,
    bridge: bridge && { ...bridge, calls: Object.keys(bridge.calls) },
  })})`

  /** The only place that is listened to, and the function in it that takes messages. */
  let context: number | undefined
  let receiver: Promise<string | undefined> | undefined

  const send = async (message: Message) => {
    // The page may have loaded before its function is known.
    const objectId = await receiver
    if (!objectId) return
    const call = { objectId, functionDeclaration: 'function (message) { this(message) }' }
    session.send('Runtime.callFunctionOn', { ...call, arguments: [{ value: message }] }).catch(() => {})
  }

  session.on('Runtime.executionContextCreated', ({ context: { id, origin: from, auxData } }) => {
    if (!auxData.isDefault || auxData.frameId !== targetId) return
    context = receiver = undefined
    if (from !== origin) return
    context = id
    const expression = `((receive) => (delete globalThis.${inlet}, receive))(globalThis.${inlet})`
    receiver = session.send('Runtime.evaluate', { contextId: id, expression }).then(
      ({ result }) => result.objectId,
      () => undefined,
    )
  })

  session.on('Runtime.bindingCalled', async ({ name, payload, executionContextId }) => {
    if (name !== wire || executionContextId !== context) return
    const [id, called, args]: Call = JSON.parse(payload)
    if (!id) return reports[called as keyof typeof reports](args[0] as never)
    try {
      send({ id, value: await bridge!.calls[called](...args) })
    } catch (error) {
      send({ id, error: errorText(error) })
    }
  })

  // The engine tells of a new window also when a frame's sandbox forbids it, and a model's script may ask for any.
  let followedAt = Number.NEGATIVE_INFINITY
  function followClick({ url, userGesture }: { url: string; userGesture: boolean }): void {
    if (!userGesture || performance.now() - followedAt < LINK_PAUSE) return
    followedAt = performance.now()
    reports.link(url)
  }

  // The page takes them in this order; waiting for each answer would hold up the window.
  const bound = session.send('Runtime.addBinding', { name: wire })
  const prepared = prepareFrames(options.connection, session, (frame) => {
    const holdsArtifact = watchForArtifact(frame)
    frame.on('Page.windowOpen', (wish) => {
      if (!holdsArtifact()) followClick(wish)
    })
    // They go on to the interface before the page script takes the browser's own away.
    const keys = `(${handOnKeys})('${origin}', '${wire}')`
    watchFileFrames(frame, origin, `${keys};${source}`, options.waitForFrame)
    const scripts = [{ source: keys, worldName: 'keys' }, { source }]
    const added = scripts.map((script) => frame.send('Page.addScriptToEvaluateOnNewDocument', script))
    return Promise.all([frame.send('Page.enable'), ...added])
  })
  await Promise.all([bound, prepared, session.send('Runtime.enable')])
  return send
}
