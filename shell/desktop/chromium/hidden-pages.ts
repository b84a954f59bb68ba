import { sleep, withTimeout } from '../../../common/time.ts'
import type { HiddenPage, HiddenPageOptions } from '../desktop.ts'
import { type EngineOptions, startEngine } from './engine.ts'
import { KeptEngine } from './kept-engine.ts'
import { dropLinksToPrograms, NO_OTHER_PROGRAMS } from './other-programs.ts'
import type { Connection, Session } from './protocol.ts'

const ORDERS_PATIENCE = 15_000
/** For pictures and the like, once the page itself is there. Many a page has one that never comes. */
const PICTURES_PATIENCE = 5000

const SWITCHES = [
  '--headless',
  '--mute-audio',
  '--disable-background-timer-throttling',
  '--hide-scrollbars',
  // Calls between browsers would otherwise pass by a page's proxy, to any address.
  '--webrtc-ip-handling-policy=disable_non_proxied_udp',
]

/** Another load took a load's place, or it became a download: what the page has by then is its content. */
const REPLACED = 'net::ERR_ABORTED'

/** A4 in inches; a document's own print styles win. */
const PAPER = { paperWidth: 210 / 25.4, paperHeight: 297 / 25.4, preferCSSPageSize: true }
const MARGIN = 0.47
const MARGINS = { marginTop: MARGIN, marginBottom: MARGIN, marginLeft: MARGIN, marginRight: MARGIN }
const line = (content: string) =>
  `<div style="width: 100%; font-size: 9px; text-align: center">${content}</div>`
const HEAD = line('<span class="title"></span>')
const FOOT = line('<span class="pageNumber"></span> / <span class="totalPages"></span>')

export const NO_PASSKEYS = 'delete Navigator.prototype.credentials; delete globalThis.PublicKeyCredential'

interface HiddenPages {
  open(options: HiddenPageOptions): Promise<HiddenPage>
  end(): Promise<void>
}

/** Pages that are never on a screen: an engine of their own keeps them. */
export function hiddenPages(options: EngineOptions): HiddenPages {
  let shared = ''
  const engine = new KeptEngine()

  const switches = [...SWITCHES, ...options.switches]
  async function start() {
    const started = await startEngine({ ...options, switches, preferences: NO_OTHER_PROGRAMS })
    const { connection } = started
    connection.on('Target.targetCreated', ({ targetInfo: { targetId, openerId } }) => {
      if (openerId) connection.send('Target.closeTarget', { targetId }).catch(() => {})
    })
    await connection.send('Target.setDiscoverTargets', { discover: true })
    await dropLinksToPrograms(connection)
    shared = await createContext(connection)
    return started
  }

  async function openCounted(options: HiddenPageOptions): Promise<HiddenPage> {
    const { connection } = await engine.running(start)
    if (!options.proxy) return openPage(connection, shared, options)
    // Whoever brings a proxy is somebody else: a context of its own shares no cookies.
    const browserContextId = await createContext(connection, options.proxy)
    const leave = () => connection.send('Target.disposeBrowserContext', { browserContextId }).catch(() => {})
    try {
      const page = await openPage(connection, browserContextId, options)
      return { ...page, close: async () => void (await leave()) }
    } catch (error) {
      await leave()
      throw error
    }
  }

  return {
    end: () => engine.end(),
    async open(options) {
      engine.count(1)
      try {
        const page = await openCounted(options)
        return { ...page, close: () => page.close().finally(() => engine.count(-1)) }
      } catch (error) {
        engine.count(-1)
        throw error
      }
    },
  }
}

/** A context that keeps nothing, asks for nothing and downloads nothing. */
async function createContext(connection: Connection, proxyServer?: string): Promise<string> {
  const { browserContextId } = await connection.send('Target.createBrowserContext', {
    disposeOnDetach: true,
    // Addresses of this PC would otherwise pass by the proxy.
    ...(proxyServer && { proxyServer, proxyBypassList: '<-loopback>' }),
  })
  await connection.send('Browser.grantPermissions', { browserContextId, permissions: [] })
  await connection.send('Browser.setDownloadBehavior', { browserContextId, behavior: 'deny' })
  return browserContextId
}

async function openPage(
  connection: Connection,
  browserContextId: string,
  { width, height, foreign }: HiddenPageOptions,
): Promise<HiddenPage> {
  const { targetId } = await connection.send('Target.createTarget', { url: 'about:blank', browserContextId })
  const session = await connection.attach(targetId)
  session.on('Page.javascriptDialogOpening', () => {
    session.send('Page.handleJavaScriptDialog', { accept: false }).catch(() => {})
  })
  const resize = async (width: number, height: number) => {
    const metrics = { width, height, deviceScaleFactor: 1, mobile: false }
    await session.send('Emulation.setDeviceMetricsOverride', metrics)
  }
  const close = async () => {
    await connection.send('Target.closeTarget', { targetId }).catch(() => {})
  }
  try {
    const orders = Promise.all([
      session.send('Page.enable'),
      resize(width, height),
      foreign && shutIn(session),
    ])
    await withTimeout(orders, ORDERS_PATIENCE, 'Opening a page')
  } catch (error) {
    await close()
    throw error
  }

  return {
    resize,
    close,

    async load(url, timeoutMs) {
      const loaded = new Promise<void>((resolve) => {
        session.once('Page.loadEventFired', () => resolve())
        session.once('Page.domContentEventFired', () => setTimeout(resolve, PICTURES_PATIENCE).unref())
      })
      const load = session.send('Page.navigate', { url }).then(({ errorText }) => {
        if (errorText && errorText !== REPLACED) throw new Error(errorText)
        return errorText ? undefined : loaded
      })
      const over = new AbortController()
      await Promise.race([load, sleep(timeoutMs, over.signal)]).finally(() => over.abort())
    },

    async setContent(html) {
      const { frameTree } = await session.send('Page.getFrameTree')
      const loaded = new Promise((resolve) => {
        session.once('Page.loadEventFired', resolve)
      })
      await session.send('Page.setDocumentContent', { frameId: frameTree.frame.id, html })
      await loaded
    },

    async read(expression) {
      const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
        expression,
        returnByValue: true,
        awaitPromise: true,
      })
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
      return result.value
    },

    async picture() {
      const { data } = await session.send('Page.captureScreenshot', { format: 'png', optimizeForSpeed: true })
      return Buffer.from(data, 'base64')
    },

    async print() {
      const { data } = await session.send('Page.printToPDF', {
        ...PAPER,
        ...MARGINS,
        printBackground: true,
        displayHeaderFooter: true,
        headerTemplate: HEAD,
        footerTemplate: FOOT,
      })
      return Buffer.from(data, 'base64')
    },
  }
}

/**
 * A stranger's page finds no passkeys; a call that gets through all the same meets an authenticator without
 * any.
 */
async function shutIn(session: Session): Promise<void> {
  await session.send('Page.addScriptToEvaluateOnNewDocument', { source: NO_PASSKEYS })
  await session.send('WebAuthn.enable', { enableUI: false })
}
