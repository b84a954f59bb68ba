import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Protocol } from 'devtools-protocol'
import type { Gate, WebView, WebViewOptions, WebViews } from '../../web-view.ts'
import { type EngineOptions, UNUSED_FEATURES } from '../engine.ts'
import { KeptEngine } from '../kept-engine.ts'
import { dropPagesLeftBehind, profileName } from './profile.ts'
import type { Stage } from './stage.ts'
import { prepareContext, startTabEngine, type TabEngine } from './tab-engine.ts'
import { ChromiumView } from './view.ts'

/** The profile whose engine holds the partitions that live in memory; no kept one can have this name. */
const THROW_AWAY = '.throw-away'

const SWITCHES = [
  '--no-startup-window',
  // Tabs that nobody sees work as if they were seen.
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
  `--disable-features=CalculateNativeWinOcclusion,${UNUSED_FEATURES}`,
  '--disable-hang-monitor',
  '--disable-back-forward-cache',
  // The person signs in here by hand, and sites turn away a browser that calls itself a test.
  '--disable-blink-features=AutomationControlled',
]

/** One profile, with or without a running engine. */
interface Profile {
  folder: string
  engine: KeptEngine<TabEngine>
  /** Cookies that last until the program ends, which is longer than a resting engine does. */
  cookies?: Protocol.Network.Cookie[]
}

/** The pages of the embedded browser: each kept partition has an engine of its own. Without a stage, headless. */
export function chromiumViews(options: EngineOptions, stage?: Stage): WebViews {
  const switches = [...SWITCHES, ...(stage?.switches ?? ['--headless']), ...options.switches]
  const profiles = new Map<string, Profile>()
  const cleared = dropPagesLeftBehind(options.profile)
  let ended = false

  const profileOf = (partition: string) =>
    profiles.getOrInsertComputed(profileName(partition) ?? THROW_AWAY, (name) => ({
      folder: join(options.profile, name),
      engine: new KeptEngine<TabEngine>(),
    }))

  async function start(profile: string, gate: Gate): Promise<TabEngine> {
    await cleared
    if (ended) throw new Error('The browser has ended.')
    return startTabEngine({ ...options, switches, profile }, gate)
  }

  /** The pages that a view opens count too. */
  function countUntilClosed(engine: KeptEngine<TabEngine>, view: WebView): WebView {
    view.once('closed', () => engine.count(-1))
    return view.on('opened', (popup) => {
      engine.count(1)
      countUntilClosed(engine, popup)
    })
  }

  async function openKept(profile: Profile, engine: TabEngine, view: WebViewOptions) {
    if (profile.cookies) await engine.connection.send('Storage.setCookies', { cookies: profile.cookies })
    profile.cookies = undefined
    return ChromiumView.open({ ...view, engine, stage, beforeClose: () => keepCookies(profile, engine) })
  }

  /** With its last window an engine forgets the cookies that have no date. */
  async function keepCookies(profile: Profile, { connection, views }: TabEngine): Promise<void> {
    if (views.size) return
    const { cookies } = await connection.send('Storage.getCookies', {})
    // With a view that came meanwhile they live on, and may change.
    if (profile.engine.users === 1) profile.cookies = cookies.filter(({ session }) => session)
  }

  async function openThrowAway(profile: Profile, engine: TabEngine, view: WebViewOptions) {
    const { connection } = engine
    const { browserContextId } = await connection.send('Target.createBrowserContext', {})
    const leave = () => connection.send('Target.disposeBrowserContext', { browserContextId }).catch(() => {})
    try {
      await prepareContext(connection, profile.folder, browserContextId)
      return (await ChromiumView.open({ ...view, engine, stage, browserContextId })).once('closed', leave)
    } catch (error) {
      await leave()
      throw error
    }
  }

  return {
    embedded: !!stage,
    folderOf: (partition) => profileName(partition) && profileOf(partition).folder,

    async open(view, gate): Promise<WebView> {
      const profile = profileOf(view.partition)
      profile.engine.count(1)
      try {
        const engine = await profile.engine.running(() => start(profile.folder, gate))
        const opened = profileName(view.partition)
          ? openKept(profile, engine, view)
          : openThrowAway(profile, engine, view)
        return countUntilClosed(profile.engine, await opened)
      } catch (error) {
        profile.engine.count(-1)
        throw error
      }
    },

    dropCachedPages() {
      for (const { engine } of profiles.values()) {
        const [view] = engine.current?.views.values() ?? []
        view?.session.send('Network.clearBrowserCache').catch(() => {})
      }
    },

    async wipe(partition) {
      if (!profileName(partition)) return
      const profile = profileOf(partition)
      await profile.engine.end(async () => {
        profile.cookies = undefined
        await rm(profile.folder, { recursive: true, force: true, maxRetries: 3 })
      })
    },

    async end() {
      ended = true
      await Promise.all([...profiles.values()].map(({ engine }) => engine.end()))
    },
  }
}
