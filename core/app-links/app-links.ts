import type { App } from '../../common/app.ts'
import type { AppLink } from '../../common/app-links.ts'
import { config } from '../config.ts'
import { noteUse } from '../store/data-file.ts'
import { isSameApp, tokenSlot } from './link-api.ts'
import { type LinkRequest, pair } from './pairing.ts'
import { pollLinks } from './poll.ts'

/** Links this PC to web apps of the organisation, and asks them for work: posts to publish, pictures to make. */
export class AppLinks {
  app: App
  /** The ids of the posting jobs that are on their way here. */
  running = new Set<string>()
  /** ComfyUI is given one job at a time, whichever app it is for. */
  isRendering = false
  /** By link: the media jobs that another PC has claimed first. */
  lostClaims = new Map<string, Set<unknown>>()
  #isPolling = false
  #timer: NodeJS.Timeout | undefined
  #quit = new AbortController()
  /** Fires at a quit. What it cuts off is not reported, so that the app lists it again. */
  signal = this.#quit.signal

  constructor(app: App) {
    this.app = app
  }

  list(): AppLink[] {
    return this.app.store.settings.appLinks ?? []
  }

  /** Takes the place of an earlier link to the same app. */
  async link(request: LinkRequest): Promise<AppLink> {
    const { link, token } = await pair(request)
    for (const earlier of this.list()) if (isSameApp(earlier, link)) this.unlink(earlier.id)
    this.app.store.setSecret(tokenSlot(link.id), token)
    this.#save([...this.list(), link])
    this.start()
    return link
  }

  /** A role that is not given stays. */
  setRoles(id: string, { posts, media }: { posts?: unknown; media?: unknown }): AppLink | null {
    const known = this.#find(id)
    if (!known) return null
    const changed: AppLink = {
      ...known,
      ...(posts !== undefined && { posts: !!posts }),
      ...(media !== undefined && { media: media !== false && 'auto' }),
    }
    this.#save(this.list().map((link) => (link === known ? changed : link)))
    return changed
  }

  /** The app is not told. Gives whether there was such a link. */
  unlink(id: string): boolean {
    const others = this.list().filter((link) => link.id !== id)
    if (others.length === this.list().length) return false
    this.app.store.setSecret(tokenSlot(id), '')
    this.#save(others)
    return true
  }

  /** How the last poll went. Its time comes to the disk with the next change: alone, it would write every 20 seconds. */
  notePoll(id: string, lastError = ''): AppLink | undefined {
    const link = this.#find(id)
    if (!link) return
    const isNews = link.lastError !== lastError
    Object.assign(link, { lastPollAt: Date.now(), lastError })
    if (isNews) noteUse(() => this.#save(this.list()))
    return link
  }

  start(): void {
    if (this.#timer) return
    const { first, every } = config.appLinkPoll
    setTimeout(() => this.poll(), first).unref()
    this.#timer = setInterval(() => this.poll(), every).unref()
  }

  stop(): void {
    clearInterval(this.#timer)
    this.#quit.abort()
  }

  /** Asks every linked app for work, and starts it. Never fails. */
  async poll(): Promise<void> {
    if (this.#isPolling || this.app.restarting) return
    this.#isPolling = true
    await pollLinks(this).catch((error) => console.error('Could not ask the linked apps for work:', error))
    this.#isPolling = false
  }

  #find = (id: string) => this.list().find((link) => link.id === id)

  #save(appLinks: AppLink[]): void {
    this.app.store.saveSettings({ appLinks })
  }
}
