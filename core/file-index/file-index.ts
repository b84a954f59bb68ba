import { existsSync } from 'node:fs'
import { statfs } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { App } from '../../common/app.ts'
import { errorText } from '../../common/errors.ts'
import type {
  FileIndexEntry,
  FileIndexHit,
  FileIndexProgress,
  FileIndexStatus,
} from '../../common/file-index.ts'
import { MINUTE, sleep, withTimeout } from '../../common/time.ts'
import { installOf } from '../../scripts/versions.mjs'
import { config } from '../config.ts'
import { resolvePath } from '../pc/paths.ts'
import { inBackground } from '../system/background.ts'
import { readIndex, writeIndex } from './index-file.ts'
import { isWithin } from './names.ts'
import { type FileFilter, recentEntries, searchEntries } from './ranking.ts'
import { scanFolders } from './scan.ts'

const PROGRAM = installOf(join(import.meta.dirname, '..', '..'))
const MAX_ROOTS = 20
const HOME_FOLDERS = ['Documents', 'Desktop', 'Downloads', 'Pictures']
/** Milliseconds. */
const FRESH_FOR = 5 * MINUTE
const PROGRESS_EVERY = 250

const noProgress = (entries = 0): FileIndexProgress => ({
  scanned: 0,
  dirs: 0,
  files: 0,
  skipped: 0,
  denied: 0,
  current: '',
  entries,
})

/**
 * The names of the person's files, in memory, for Find Files. The saved list is read at the first use, and
 * answers until a build has a new one.
 */
export class FileIndex {
  limits = { files: 150_000, freeBytes: 200 * 1024 ** 2 }
  /** Whole paths; what lies below one is left out too. */
  excludes = new Set<string>()
  #app: App
  /** Replaced, never changed: searches and saves go on with the list that they began with. */
  #entries: FileIndexEntry[] = []
  #usualRoots?: string[]
  #facts: Omit<FileIndexStatus, 'scanning' | 'roots' | 'entries' | 'denied'> = {
    state: 'idle',
    capped: false,
    savedAt: null,
    progress: noProgress(),
    lastDenied: null,
    error: null,
  }
  #loaded?: Promise<void>
  #saved = Promise.resolve()
  #build?: { stop: AbortController; ended: Promise<void>; isSlow?: boolean }
  #timer?: NodeJS.Timeout
  #toldAt = 0
  #triedAt = 0
  #hurriesUntil = 0

  constructor(app: App) {
    this.#app = app
  }

  /** Folders that the person chose are indexed even when excluded; the usual ones are not. */
  get roots(): string[] {
    const chosen = cleanRoots(this.#app.store.settings.fileIndexRoots ?? [])
    if (chosen.length) return chosen
    // Not from the saved list: it may come from another PC, and the person's folders may lie elsewhere since.
    const [home, ...others] = (this.#usualRoots ??= findUsualRoots())
    return [home, ...others.filter((root) => !this.excludes.has(root))]
  }

  async status(): Promise<FileIndexStatus> {
    await this.#load()
    return this.#status()
  }

  async isFresh(age = FRESH_FOR): Promise<boolean> {
    const { entries, state, savedAt } = await this.status()
    return entries > 0 && state === 'done' && Date.now() - (savedAt ?? 0) < age
  }

  /**
   * Builds a new list where the old one is older than that. Whether there is a fresh one now. A build on a slow disk
   * is waited for once, and goes on meanwhile.
   */
  async renew(age = FRESH_FOR): Promise<boolean> {
    if (await this.isFresh(age)) return true
    this.#hurriesUntil = Date.now() + config.fileIndexHurry
    await this.startBackground()
    const build = this.#build
    if (build && !build.isSlow)
      await withTimeout(build.ended, config.fileIndexHurry).catch(() => {
        build.isSlow = true
      })
    return this.isFresh()
  }

  async search(query: string, filter: FileFilter = {}): Promise<FileIndexHit[]> {
    await this.#renewBehind()
    const pins = this.#app.store.settings.fileIndexPins
    return searchEntries(this.#entries, query, { program: PROGRAM, ...filter, pins })
  }

  async recent(filter: FileFilter = {}): Promise<FileIndexHit[]> {
    await this.#renewBehind()
    return recentEntries(this.#entries, { program: PROGRAM, ...filter })
  }

  /** Whoever looks gets the old list at once; the window looks again when the new one is there. */
  async #renewBehind(): Promise<void> {
    // A build that was stopped, or failed, is not begun again with every letter.
    const mayBegin = this.#build || Date.now() - this.#triedAt > FRESH_FOR
    if (!(await this.isFresh()) && mayBegin) void this.renew()
  }

  /** The build of every start, once the start is over. */
  buildSoon(): void {
    const build = () => this.startBackground().catch((error) => console.error('No file was indexed:', error))
    this.#timer = setTimeout(build, config.fileIndexDelay).unref()
  }

  /** Answers at once. A build that is running goes on. */
  async startBackground(): Promise<FileIndexStatus> {
    await this.#load()
    if (!this.#build) {
      this.#triedAt = Date.now()
      const stop = new AbortController()
      this.#build = { stop, ended: inBackground(() => this.#run(stop.signal)) }
    }
    return this.#status()
  }

  /** Answers when the build has ended, in whichever way. */
  async rebuild(): Promise<FileIndexStatus> {
    await this.startBackground()
    await this.#build?.ended
    return this.#status()
  }

  /** The list from before stays. */
  async stop(): Promise<FileIndexStatus> {
    await this.#load()
    if (this.#build) this.#end('stopped')
    return this.#status()
  }

  /** For the next build. An empty list changes nothing. */
  async setRoots(list: string[]): Promise<FileIndexStatus> {
    await this.#load()
    const { store, events } = this.#app
    const fileIndexRoots = cleanRoots(list)
    if (fileIndexRoots.length) events.emit('settings', store.saveSettings({ fileIndexRoots }))
    await this.#save()
    return this.#status()
  }

  async exclude(given: string): Promise<FileIndexStatus> {
    await this.#load()
    if (!given.trim()) return this.#status()
    // A name may end in a space.
    const path = this.#entries.some((entry) => entry.path === given) ? given : resolvePath(given.trim())
    this.excludes.add(path)
    this.#entries = without(this.#entries, [path])
    this.#facts.progress.entries = this.#entries.length
    await this.#save()
    this.#tell()
    return this.#status()
  }

  /** At a quit. A save that is under way may hold an exclusion, and is waited for. */
  close(): Promise<void> {
    clearTimeout(this.#timer)
    this.#build?.stop.abort()
    return this.#saved
  }

  #load(): Promise<void> {
    this.#loaded ??= readIndex(this.#app.store).then(
      async ({ entries, excludes = [], savedAt = null, capped = false }) => {
        this.excludes = new Set(excludes)
        this.#entries = entries ?? []
        if (entries)
          Object.assign(this.#facts, { state: 'done', savedAt, capped, progress: noProgress(entries.length) })
        // The exclusions were saved from a damaged file, which is gone now.
        else if (excludes.length) await this.#save()
      },
      (error) => {
        this.#loaded = undefined
        throw error
      },
    )
    return this.#loaded
  }

  /** Saves wait for each other, and each writes what holds when its turn comes. Never fails. */
  #save(): Promise<void> {
    this.#saved = this.#saved.then(async () => {
      const head = {
        savedAt: this.#facts.savedAt,
        roots: this.roots,
        excludes: [...this.excludes],
        capped: this.#facts.capped,
      }
      try {
        await writeIndex(this.#app.store, { ...head, entries: this.#entries })
      } catch (error) {
        this.#facts.error = errorText(error)
      }
    })
    return this.#saved
  }

  async #run(signal: AbortSignal): Promise<void> {
    const facts = this.#facts
    const progress = noProgress()
    const excludes = new Set(this.excludes)
    Object.assign(facts, { state: 'scanning', progress, lastDenied: null, error: null })
    this.#tell()
    try {
      await this.#assertRoom()
      const { files, folders, capped } = await scanFolders({
        roots: this.roots,
        excludes,
        maxFiles: this.limits.files,
        progress,
        pace: () => this.#pace(signal),
        onDenied(path) {
          progress.denied++
          facts.lastDenied = path
        },
      })
      signal.throwIfAborted()
      this.#entries = without(files.concat(folders), [...this.excludes.difference(excludes)])
      Object.assign(facts, { capped, savedAt: Date.now() })
      progress.entries = this.#entries.length
      await this.#save()
      if (!signal.aborted) this.#end('done', 'fileindex.ready')
    } catch (error) {
      if (signal.aborted) return
      facts.error = errorText(error)
      this.#end('error', 'fileindex.error')
    }
  }

  /** The person's chats and agents keep the disk: the build waits for them. */
  async #pace(signal: AbortSignal): Promise<void> {
    signal.throwIfAborted()
    if (this.#mustWait()) {
      this.#facts.state = 'paused'
      this.#tell()
      while (this.#mustWait()) await sleep(config.fileIndexPoll, signal)
      this.#facts.state = 'scanning'
    } else if (Date.now() - this.#toldAt < PROGRESS_EVERY) return
    this.#tell()
    await this.#assertRoom()
  }

  #mustWait(): boolean {
    const { restarting } = this.#app
    return restarting || (isAtWork(this.#app) && Date.now() >= this.#hurriesUntil)
  }

  async #assertRoom(): Promise<void> {
    const disk = await statfs(this.#app.store.dir).catch(() => undefined)
    if (disk && disk.bavail * disk.bsize < this.limits.freeBytes) {
      throw new Error('Stopped: not enough free disk space to save the index.')
    }
  }

  #end(state: FileIndexStatus['state'], event?: 'fileindex.ready' | 'fileindex.error'): void {
    this.#build?.stop.abort()
    this.#build = undefined
    this.#facts.state = state
    if (event) this.#app.events.emit(event, this.#status())
    this.#tell()
  }

  #tell(): void {
    this.#toldAt = Date.now()
    this.#app.events.emit('fileindex.progress', this.#status())
  }

  #status(): FileIndexStatus {
    const { state, progress } = this.#facts
    return {
      ...this.#facts,
      scanning: state === 'scanning' || state === 'paused',
      roots: this.roots,
      entries: this.#entries.length,
      progress: { ...progress },
      denied: progress.denied,
    }
  }
}

const isAtWork = ({ chats, agents }: App) =>
  chats.active.size > 0 || agents.running > 0 || agents.queue.size > 0

const without = (entries: FileIndexEntry[], excluded: string[]) =>
  entries.filter(({ path }) => !excluded.some((folder) => isWithin(path, folder)))

function cleanRoots(list: string[]): string[] {
  const given = list.map((root) => root.trim()).filter(Boolean)
  return [...new Set(given.map(resolvePath))].slice(0, MAX_ROOTS)
}

const findUsualRoots = () => [homedir(), ...HOME_FOLDERS.map(resolvePath).filter(existsSync)]
