import type { Gate } from '../../web-view.ts'
import { type Engine, type EngineOptions, startEngine } from '../engine.ts'
import type { Connection } from '../protocol.ts'
import { arrivalsOf, dropArrivals, watchDownloads } from './downloads.ts'
import { keepGate } from './gate.ts'
import { watchPopups } from './popups.ts'
import { ADDRESSES, cacheSwitch, dropCachedPages, PREFERENCES } from './profile.ts'
import type { ChromiumView } from './view.ts'

/** An engine with the tabs of one profile. */
export interface TabEngine extends Engine {
  /** By the ids of their pages. */
  views: Map<string, ChromiumView>
  /** The engine was told to end: its pages go without anybody having closed them. */
  ending: boolean
  /** Opens an empty page in a window of its own: a second tab of one window would stand still. */
  createPage(browserContextId?: string): Promise<string>
}

export async function startTabEngine(options: EngineOptions, gate: Gate): Promise<TabEngine> {
  const { profile } = options
  await Promise.all([dropCachedPages(profile), dropArrivals(profile)])
  const switches = [...options.switches, cacheSwitch(profile)]
  const engine = await startEngine({ ...options, switches, preferences: PREFERENCES, unwritten: ADDRESSES })
  const { connection } = engine
  const views = new Map<string, ChromiumView>()
  const popups = await watchPopups(connection, views)
  watchDownloads(connection, gate, views, profile)
  await Promise.all([
    keepGate(connection, gate, views, popups.take),
    connection.send('Target.setDiscoverTargets', { discover: true }),
    prepareContext(connection, profile),
  ])
  const tabEngine: TabEngine = {
    ...engine,
    views,
    ending: false,
    createPage: popups.createOwn,
    async end() {
      tabEngine.ending = true
      await engine.end()
      await dropCachedPages(profile)
    },
  }
  return tabEngine
}

/** The engine itself never asks the person anything: what was not granted is refused. */
export async function prepareContext(
  connection: Connection,
  profile: string,
  browserContextId?: string,
): Promise<void> {
  await connection.send('Browser.grantPermissions', { browserContextId, permissions: [] })
  await connection.send('Browser.setDownloadBehavior', {
    browserContextId,
    behavior: 'allowAndName',
    downloadPath: arrivalsOf(profile),
    eventsEnabled: true,
  })
}
