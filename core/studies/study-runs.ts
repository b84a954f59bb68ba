import { mkdirSync } from 'node:fs'
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { App } from '../../common/app.ts'
import { hasShape, is } from '../../common/shape.ts'
import { errorText } from '../../common/text.ts'
import { modelLadder } from '../models/ladder.ts'
import { writeJsonAtomic } from '../store/json.ts'
import { assertNotStopped, type Live, type StudyRun } from './run.ts'

/** What sets one kind of run apart. */
export interface StudyKind<Run extends StudyRun> {
  /** As in "Picked up 2 fan outs". */
  noun: string
  /** In the data folder; it holds one file for each run. */
  folder: string
  /** The fields of that file, in order. */
  saved: (keyof Run)[]
  /** For fields that a file may lack. */
  defaults?(): Partial<Run>
  /** Runs the steps that the checkpoint does not hold yet. May name the last stage; else that is "done". */
  pipeline(runs: StudyRuns<Run>, run: Live<Run>): Promise<string | undefined>
  /** Tells the person of a failure. */
  failed(app: App, run: Live<Run>, reason: string): unknown
}

const UNFINISHED_RUN = is.record({
  id: is.required(is.id),
  status: is.required(is.oneOf('running')),
  cp: is.required(is.record({})),
})

/** The runs of one kind: starts them in the background, keeps their files, and picks them up after a restart. */
export class StudyRuns<Run extends StudyRun> {
  app: App
  kind: StudyKind<Run>
  /** Every run that this process has started or picked up, ended or not. */
  live = new Map<string, Live<Run>>()

  constructor(app: App, kind: StudyKind<Run>) {
    this.app = app
    this.kind = kind
  }

  /** Returns at once. */
  start(record: Run): Live<Run> {
    const stopper = new AbortController()
    const run = { ...record, stopper, signal: stopper.signal, ladder: [], savedAt: 0 }
    this.live.set(run.id, run)
    this.save(run)
    void this.#drive(run)
    return run
  }

  async #drive(run: Live<Run>): Promise<void> {
    const { app, kind } = this
    try {
      run.ladder = await modelLadder(app)
      assertNotStopped(run)
      this.#end(run, 'done', await kind.pipeline(this, run))
    } catch (error) {
      // Stopped, it has ended already. Cut off by a quit or an update, it goes on at the next start.
      if (run.signal.aborted || app.restarting) return
      this.#end(run, 'failed')
      await kind.failed(app, run, errorText(error))
    }
  }

  #end(run: Live<Run>, status: Run['status'], stage: string = status): void {
    if (run.status !== 'running') return
    Object.assign(run, { status, stage, endedAt: Date.now() })
    this.save(run)
  }

  /** The next step begins, unless the run has been stopped. */
  enter(run: Live<Run>, stage: string): void {
    assertNotStopped(run)
    run.stage = stage
    this.save(run)
  }

  /** The file says so before anything else happens: no kill brings a stopped run back. */
  async stop(run: Live<Run>): Promise<void> {
    this.#end(run, 'stopped')
    run.stopper.abort()
    await Promise.all((run.swarms ?? []).map((swarmId) => this.app.agents.stopSwarm(swarmId)))
  }

  /** A run that cannot be written goes on in memory. */
  save(run: Live<Run>): void {
    const { app, kind } = this
    if (app.store.closed) return
    const folder = join(app.store.dir, kind.folder)
    const fields = Object.fromEntries(kind.saved.map((field) => [field, run[field]]))
    try {
      mkdirSync(folder, { recursive: true })
      writeJsonAtomic(join(folder, `${run.id}.json`), fields, { indent: 0 })
      Object.assign(run, { savedAt: Date.now(), dirty: false })
    } catch (error) {
      console.error(`${kind.noun} save failed`, error)
    }
  }

  /** Only when the last save is older than that. */
  saveSoon(run: Live<Run>, ms: number): void {
    if (Date.now() - run.savedAt > ms) this.save(run)
  }

  /** Starts every run that its file shows unfinished, and gives their number. After the agents have resumed. */
  async resume(): Promise<number> {
    const { app, kind } = this
    const folder = join(app.store.dir, kind.folder)
    let count = 0
    for (const name of await readdir(folder).catch(() => [])) {
      const record = name.endsWith('.json') && (await readRun(join(folder, name)))
      if (!hasShape(UNFINISHED_RUN, record) || this.live.has(record.id) || app.store.closed) continue
      this.start({ ...kind.defaults?.(), ...(record as unknown as Run) })
      count++
    }
    const text = `Picked up ${count} ${kind.noun}${count === 1 ? ' where it' : 's where they'} left off`
    if (count) app.events.emit('toast', { kind: 'info', text })
    return count
  }

  /** For a quit: saves where every run is, and lets go of it. Its agents are left for the next start. */
  markForResume(): void {
    for (const run of this.live.values()) {
      if (run.status !== 'running') continue
      this.save(run)
      run.stopper.abort()
    }
  }
}

async function readRun(file: string): Promise<unknown> {
  try {
    return JSON.parse(await readFile(file, 'utf8'))
  } catch {
    return undefined
  }
}
