import { errorText } from '../../common/errors.ts'
import { sleep } from '../../common/time.ts'
import type { UpdateState } from '../../common/updates.ts'
import { config } from '../../core/config.ts'
import { headlessJobsToWaitFor } from '../../core/headless/jobs.ts'
import { currentFile, installOf, isNewer, versionIn } from '../../scripts/versions.mjs'
import { appendToLog } from '../log-file.ts'
import { isIdleAndAway, restart } from '../relaunch.ts'
import type { Shell } from '../shell.ts'
import { download, feedOverride, latestRelease, type Release } from './feed.ts'
import { prepare, switchTo } from './install.ts'

const MAX_ERROR = 300

/** Keeps a release current: fetches what the feed names, and restarts into it when that disturbs nobody. */
export class Updater {
  #shell: Shell
  #root: string
  #feed = ''
  #state: UpdateState
  /** The version that is verified and set up. It outlasts failed checks; only another version replaces it. */
  #waiting?: string
  /** It could not be installed: the next check fetches it anew. */
  #isBroken = false
  #check?: Promise<void>
  #isAttempting = false

  constructor(shell: Shell, root: string, state: UpdateState) {
    this.#shell = shell
    this.#root = root
    this.#state = state
  }

  /** Before this, the updater never looks for anything. */
  start(): void {
    const override = feedOverride(this.#shell.launch.dataDir)
    if (override) this.#log('info', `feed override: ${override}`)
    this.#feed = override ?? config.updateFeed
    if (this.#feed) this.#schedule()
    else this.#log('info', 'no update feed is set')
  }

  #schedule(): void {
    const { first, every, afterWake } = config.updateCheck
    const check = () => void this.check()
    setTimeout(check, first).unref()
    setInterval(check, every).unref()
    this.#shell.desktop.on('wake', () => setTimeout(check, afterWake).unref())
  }

  state = (): UpdateState => this.#state

  /** Resolves when what it found is ready, or has failed; at once while something else is being fetched. */
  async check(): Promise<UpdateState> {
    const { status } = this.#state
    if (!this.#feed || status === 'downloading' || status === 'installing') return this.#state
    await (this.#check ??= this.#look()
      .catch((error) => this.#fail(error))
      .finally(() => (this.#check = undefined)))
    return this.#state
  }

  /** For a quit: the next start is that of the version that waits. */
  installWaiting(): void {
    if (this.#waiting) switchTo(this.#root, this.#waiting)
  }

  async #look(): Promise<void> {
    if (!this.#waiting) this.#set({ status: 'checking' })
    const release = await latestRelease(this.#feed)
    // The version that is about to start must stay where it is.
    if (this.#isLeaving() || (release.version === this.#waiting && !this.#isBroken)) return
    const hasFailed = release.version === versionIn(currentFile(installOf(this.#root)), 'failed')
    if (!hasFailed && isNewer(release.version, this.#state.current)) return this.#fetch(release)
    const error = hasFailed ? `${release.version} did not start here, and is left out.` : undefined
    this.#set({ status: this.#waiting ? 'ready' : 'current', checkedAt: Date.now(), error })
  }

  async #fetch(release: Release): Promise<void> {
    const { version } = release
    this.#log('info', this.#waiting ? `${version} replaces the waiting ${this.#waiting}` : `found ${version}`)
    this.#waiting = undefined
    this.#isBroken = false
    this.#set({ status: 'downloading', version, percent: 0, checkedAt: Date.now() })
    const progress = (percent: number) => percent !== this.#state.percent && this.#set({ percent })
    await prepare(this.#root, release, () => download(this.#feed, release, progress))

    this.#waiting = version
    this.#log('info', `${version} is ready`)
    this.#set({ status: 'ready', percent: 100, error: undefined })
    void this.#installWhenIdle()
  }

  async #installWhenIdle(): Promise<void> {
    // A copy that runs for the command line gives way to an ordinary one once its job is done.
    if (this.#isAttempting || this.#shell.launch.cli) return
    this.#isAttempting = true
    const mayRestart = async () =>
      (await isIdleAndAway(this.#shell)) &&
      !headlessJobsToWaitFor(this.#shell.core!) &&
      this.#state.status === 'ready'
    while (!this.#shell.quitting && !(await mayRestart())) await sleep(config.awayPoll)
    this.#isAttempting = false
    if (!this.#shell.quitting) await this.#install()
  }

  async #install(): Promise<void> {
    const shell = this.#shell
    const core = shell.core!
    const version = this.#waiting
    this.#set({ status: 'installing' })
    shell.bridge.notify?.({
      title: 'Brennic AI is updating',
      body: `Restarting into version ${version}. Running work pauses and picks up after.`,
    })
    await this.#pause()
    this.#log('info', `restarting into ${version}`)
    core.restarting = true
    await sleep(config.updateQuitDelay)
    // The person has quit meanwhile, and wants no restart.
    if (shell.quitting) return
    try {
      this.installWaiting()
      await restart(shell)
    } catch (error) {
      // The work goes on at once, and the next quit or check tries again.
      this.#isBroken = true
      this.#set({ status: 'ready' })
      this.#fail(error)
      await core.agents.resumeAfterRestart()
    }
  }

  /** Neither a slow pause nor one that fails holds the update back: the quit saves the work as well. */
  async #pause(): Promise<void> {
    const timedOut = new Promise((resolve) =>
      setTimeout(resolve, config.updatePausePatience, { timedOut: true }).unref(),
    )
    try {
      const result = await Promise.race([this.#shell.core!.agents.pauseForRestart(), timedOut])
      this.#log('info', `paused for restart: ${JSON.stringify(result)}`)
    } catch (error) {
      this.#log('warn', `pauseForRestart failed: ${errorText(error)}`)
    }
  }

  #isLeaving = () => this.#state.status === 'installing' || !!this.#shell.quitting

  #fail(error: unknown): void {
    const text = errorText(error)
    this.#log('error', text)
    if (!this.#isLeaving())
      this.#set({ status: this.#waiting ? 'ready' : 'error', error: text.slice(0, MAX_ERROR) })
  }

  #set(change: Partial<UpdateState>): void {
    this.#state = { ...this.#state, ...change }
    this.#shell.core!.events.emit('app.update', this.#state)
  }

  #log(level: 'info' | 'warn' | 'error', text: string): void {
    appendToLog(this.#shell.launch.dataDir, 'updater.log', `${level} ${text}`)
  }
}
