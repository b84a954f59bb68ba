import type { App } from '../../common/app.ts'
import { errorText } from '../../common/errors.ts'
import { isId } from '../../common/ids.ts'
import { maySee, type Viewer, visible } from '../../common/owners.ts'
import { type AnyEnd, hasEnded } from '../../common/studies.ts'
import { sleep } from '../../common/time.ts'
import { config } from '../config.ts'
import { modelLadder } from '../models/ladder.ts'
import type { Form } from '../store/form.ts'
import { Removed } from '../store/removed.ts'
import { inBackground } from '../system/background.ts'
import { hideSecrets } from '../system/hide-secrets.ts'
import { assertNotStopped, type Live, type Run } from './run.ts'
import { deleteRunFile, isOver, readRun, savedIds, writeRun } from './run-files.ts'

/** How long a small change may wait for the run's file, and for its event. */
const SAVE_MS = 3000
const EVENT_MS = 400

/** Behind a failure's own words, as in "Could not reach openrouter: read ECONNRESET". */
const SYSTEM_CODE = /: (\w+ )?E[A-Z]{4,}\b.*/

/** What sets one kind of run apart. */
export interface StudyKind<R extends Run> {
  /** As in "Picked up 2 fan outs". */
  noun: string
  /** Runs of this kind are picked up without that toast. */
  quiet?: boolean
  /** In the data folder; it holds one file for each run. */
  folder: string
  /** Fields of the kind's own that live only in memory. */
  unsaved?: string[]
  /** The indentation of that file; without one it is a single line. */
  indent?: number
  /** For a file too large to be encoded anew at every save: the JSON of what is saved, in pieces. */
  encode?(fields: R): Uint8Array[]
  /** The fields that its readers count on, beside those of every run. What a file lacks of them is filled in. */
  form?: Record<string, Form>
  /** A file of which this does not hold, or over which it stumbles, is set aside like a damaged one. */
  isWhole?(record: R): boolean
  /** Only models that the person has named are called, so a run waits for no list of others. */
  withoutLadder?: boolean
  /** The person sits and waits for such a run, so it does not stand behind them in any line. */
  watched?: boolean
  /** Runs the steps that the checkpoint does not hold yet. May name the last stage; else that is "done". */
  pipeline(runs: StudyRuns<R>, run: Live<R>): Promise<string | undefined>
  /** Sends the kind's event: at the start, at every stage, after changes and at the end. */
  announce?(app: App, run: Live<R>): void
  /** Clears up, however the run ends. Its status says how, and it is saved next. */
  ending?(app: App, run: Live<R>): void
  /** Tells the person of the result once the run is done, where no step of the pipeline does. */
  finished?(runs: StudyRuns<R>, run: Live<R>): unknown
  /** Tells the person of `run.error`. Either is called again after a kill that cut it off. */
  failed?(runs: StudyRuns<R>, run: Live<R>): unknown
  /** Before a failed run is continued. May refuse that with an error for the person. */
  forgetFailures?(run: Live<R>): void
  /** While this holds, a stop only ends the wait for a vote, and the run finishes. */
  tooLateToStop?(run: Live<R>): boolean
}

/** The runs of one kind: starts them in the background, keeps their files, and picks them up after a restart. */
export class StudyRuns<R extends Run> {
  app: App
  kind: StudyKind<R>
  /** Every run that this process has started, picked up or loaded, ended or not. */
  live = new Map<string, Live<R>>()
  #loaded?: Promise<void>
  #removed = new Removed<{ run: Live<R>; unwritten?: boolean; wasUnderWay: boolean }>()

  constructor(app: App, kind: StudyKind<R>) {
    this.app = app
    this.kind = kind
    app.store.watchChats({
      saved: ({ id }) => this.#keepRunsOf(id),
      deleted: (id, wasPrivate) => wasPrivate && this.#forgetRunsOf(id),
    })
  }

  /** Returns at once. */
  start(record: R): Live<R> {
    const run = this.#adopt(record)
    run.unwritten = this.app.store.leavesNoTrace(run.chatId)
    this.drive(run)
    return run
  }

  #adopt(record: R): Live<R> {
    const stopper = new AbortController()
    const run: Live<R> = { ...record, stopper, signal: stopper.signal, ladder: [], savedAt: 0 }
    run.onWait = (said) => {
      const waitsFor = hasEnded(run) ? undefined : said?.replace(SYSTEM_CODE, '') || said
      if (waitsFor === run.waitsFor) return
      run.waitsFor = waitsFor
      this.announce(run)
    }
    this.live.set(run.id, run)
    return run
  }

  /** Sets the pipeline going for a run that has none, and whose status says that it is under way. */
  drive(run: Live<R>): Promise<void> {
    run.stopper = new AbortController()
    run.signal = run.stopper.signal
    this.publish(run)
    const work = this.#work(run).finally(() => run.work === work && delete run.work)
    run.work = work
    return work
  }

  async #work(run: Live<R>): Promise<void> {
    const { app, kind } = this
    try {
      run.ladder = kind.withoutLadder ? [] : await modelLadder(app)
      assertNotStopped(run)
      const steps = () => kind.pipeline(this, run)
      const lastStage = await (kind.watched ? steps() : inBackground(steps))
      if (hasEnded(run)) return
      if (kind.finished) run.untold = true
      this.end(run, 'done', lastStage)
    } catch (error) {
      // A stopped run has ended already. One that a quit cuts off goes on at the next start.
      if (run.signal.aborted) return
      if (app.restarting) {
        // A pause for an update cuts a run off likewise. If no restart comes, it goes on here.
        while (app.restarting && !run.signal.aborted)
          await sleep(config.stagePoll, run.signal).catch(() => {})
        return run.signal.aborted ? undefined : this.#work(run)
      }
      run.error = hideSecrets(app, errorText(error))
      if (kind.failed) run.untold = true
      this.end(run, 'failed')
    }
    if (run.untold) await this.#tell(run)
  }

  async #tell(run: Live<R>): Promise<void> {
    const { kind } = this
    try {
      if (run.status === 'done') await kind.finished?.(this, run)
      if (run.status === 'failed') await kind.failed?.(this, run)
    } catch (error) {
      if (!run.signal.aborted) console.error(`The end of a ${kind.noun} was not told:`, error)
    }
    delete run.untold
    this.save(run)
  }

  /** The next step begins, unless the run has been stopped. */
  enter(run: Live<R>, stage: string): void {
    assertNotStopped(run)
    run.stage = stage
    this.publish(run)
  }

  /** Ends a run, whatever its status was. A pipeline that returns needs no call of this. */
  end(run: Live<R>, status: AnyEnd, stage: string = status): void {
    Object.assign(run, { status, stage, endedAt: run.endedAt ?? Date.now(), waitsFor: undefined })
    this.kind.ending?.(this.app, run)
    this.publish(run)
  }

  /** The file says so before anything else happens: no kill brings a stopped run back. */
  async stop(run: Live<R>): Promise<void> {
    run.hurried = this.kind.tooLateToStop?.(run)
    if (run.hurried) return
    if (!hasEnded(run)) this.end(run, 'stopped')
    run.stopper.abort()
    await Promise.all((run.swarms ?? []).map((swarmId) => this.app.agents.stopSwarm(swarmId)))
  }

  /** Stops a run and deletes its file. For a moment it can be had back. What it has left in Downloads stays. */
  async remove(run: Live<R>): Promise<void> {
    this.#removed.keep(run.id, { run, unwritten: run.unwritten, wasUnderWay: !hasEnded(run) })
    run.unwritten = true
    this.live.delete(run.id)
    deleteRunFile(this, run.id)
    await this.stop(run)
  }

  /** A removed run comes back as its removal has left it: stopped, if it was under way. */
  async bringBack(id: string, viewer?: Viewer): Promise<{ run: Live<R>; wasUnderWay: boolean }> {
    const removed = this.#removed.get(id)
    const run = visible(removed?.run, viewer)
    this.#removed.release(id)
    // The pipeline needs a moment to notice that it was stopped.
    await run.work
    run.unwritten = removed!.unwritten
    this.live.set(id, run)
    this.publish(run)
    return { run, wasUnderWay: removed!.wasUnderWay }
  }

  save(run: Live<R>): void {
    clearTimeout(run.saveTimer)
    run.saveTimer = undefined
    writeRun(this, run)
  }

  /** Saves only when the last save is older than that. */
  saveSoon(run: Live<R>, ms: number): void {
    if (Date.now() - run.savedAt > ms) this.save(run)
  }

  announce(run: Live<R>): void {
    clearTimeout(run.eventTimer)
    run.eventTimer = undefined
    if (!this.live.has(run.id)) return
    this.kind.announce?.(this.app, run)
  }

  /** Saves the run and tells the windows, now. */
  publish(run: Live<R>): void {
    this.save(run)
    this.announce(run)
  }

  /** Saves and tells a little later, for changes that come by the hundred. */
  changed(run: Live<R>): void {
    run.saveTimer ??= setTimeout(() => this.save(run), SAVE_MS).unref()
    run.eventTimer ??= setTimeout(() => this.announce(run), EVENT_MS).unref()
  }

  /** Somebody else's run is not there for a member of an organisation. */
  get(id: string, viewer?: Viewer): Live<R> | undefined {
    const run = this.live.get(id)
    return run && maySee(run, viewer) ? run : undefined
  }

  /** In the order in which they came to life. */
  list(viewer?: Viewer): Live<R>[] {
    return [...this.live.values()].filter((run) => maySee(run, viewer))
  }

  /** Like `get`, and also finds a run of an earlier launch. That is not set going. */
  async find(id: string, viewer?: Viewer): Promise<Live<R> | undefined> {
    const record = isId(id) && !this.live.has(id) && (await readRun(this, id))
    if (record && !this.live.has(id)) this.#adopt(record)
    return this.get(id, viewer)
  }

  /** Brings every run of earlier launches into `live`, once. */
  loadFromDisk(): Promise<void> {
    this.#loaded ??= savedIds(this).then(async (ids) => {
      for (const id of ids) await this.find(id)
    })
    return this.#loaded
  }

  /** Starts every run that its file shows unfinished, and gives their number. After the agents have resumed. */
  async resume(): Promise<number> {
    const { app, kind } = this
    const resumed: Live<R>[] = []
    for (const id of await savedIds(this)) {
      if (!this.live.has(id) && (await isOver(this, id))) continue
      const record = this.live.get(id) ?? (await readRun(this, id))
      if (!record || (hasEnded(record) && !record.untold) || app.store.closed) continue
      const run = this.live.get(id) ?? this.#adopt(record)
      if (run.work) continue
      if (hasEnded(run)) void this.#tell(run)
      else {
        void this.drive(run)
        resumed.push(run)
      }
    }
    // In an organisation everybody hears of their own.
    const byOwner = Map.groupBy(kind.quiet ? [] : resumed, ({ owner }) => (app.tenant && owner) || undefined)
    for (const [owner, { length }] of byOwner) {
      const text = `Picked up ${length} ${kind.noun}${length === 1 ? ' where it' : 's where they'} left off`
      app.events.tellPerson({ kind: 'info', text, owner })
    }
    return resumed.length
  }

  /** For a quit: saves where every run is, and lets go of it. Its agents are left for the next start. */
  markForResume(): void {
    for (const run of this.live.values()) {
      if (!hasEnded(run) || run.saveTimer) this.save(run)
      run.stopper.abort()
    }
  }

  #runsOfPrivate(chatId: string): Live<R>[] {
    return this.list().filter((run) => run.unwritten && run.chatId === chatId)
  }

  #keepRunsOf(chatId: string): void {
    for (const run of this.#runsOfPrivate(chatId)) this.save(Object.assign(run, { unwritten: false }))
  }

  /** A run that is under way still writes the files that the person was promised. */
  #forgetRunsOf(chatId: string): void {
    for (const run of this.#runsOfPrivate(chatId))
      void Promise.resolve(run.work).then(() => {
        this.live.delete(run.id)
        this.app.events.emit('study.forgotten', { id: run.id, owner: run.owner })
      })
  }
}
