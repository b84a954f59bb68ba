import type { App } from '../../common/app.ts'
import { uid } from '../../common/ids.ts'
import {
  isUnderWay,
  LEAST_LEFT_S,
  type MediaJob,
  type MediaJobView,
  type MediaQueueSnapshot,
  progressOf,
  type RunnerItem,
  type RunnerReport,
} from '../../common/media/jobs.ts'
import { isRecord } from '../../common/records.ts'
import { oneLine } from '../../common/text.ts'
import { config } from '../config.ts'
import { Durations } from './durations.ts'
import { mediaQueue } from './runner.ts'

/** Milliseconds: a finished job is listed, changes are gathered for one event, and the runner is first asked. */
const KEEP_MS = 30 * 60_000
const TELL_AFTER = 250
const FIRST_POLL = 1000
const MAX_LABEL = 160
/** How the runner marks the jobs of this program. */
const OWN_SOURCE = 'brennic'
const TOLD_IN_CHAT = 'Only its chat is told why.'

type Given = 'source' | 'chatId' | 'messageId' | 'kind' | 'engine' | 'label' | 'owner'
type OfEdits = 'sourceFileId' | 'parentFileId' | 'variations'
type NewJob = Partial<Pick<MediaJob, Given | OfEdits>>

const BLANK = {
  source: 'Chat',
  kind: 'photo',
  engine: 'flux',
  status: 'writing',
  chatId: null,
  messageId: null,
  owner: null,
  submittedAt: null,
  startedAt: null,
  endedAt: null,
  runnerId: null,
  pc: null,
  width: null,
  height: null,
  seconds: null,
  ahead: null,
  error: null,
  sourceFileId: null,
  parentFileId: null,
  variations: null,
} as const

/**
 * The media queue: every photo, video, edit and scene since the start, with its place in line and the time left.
 * Whoever adds a job also ends it, `done` or `failed`; the steps between are told by `orders.ts`.
 */
export class MediaJobs {
  #app: App
  #durations: Durations
  #jobs = new Map<string, MediaJob>()
  #report: RunnerReport | null = null
  #poll?: NodeJS.Timeout
  #telling?: NodeJS.Timeout

  constructor(app: App) {
    this.#app = app
    this.#durations = new Durations(app.store)
  }

  add({ label = '', ...given }: NewJob): MediaJob {
    const { store } = this.#app
    const chat = given.chatId ? store.getChat(given.chatId) : undefined
    const isSecret = store.leavesNoTrace(given.chatId)
    const job: MediaJob = {
      ...BLANK,
      ...given,
      id: uid('mj_'),
      owner: given.owner ?? chat?.owner ?? null,
      chatTitle: isSecret ? '' : (chat?.title ?? ''),
      label: isSecret ? '' : oneLine(label).slice(0, MAX_LABEL),
      createdAt: Date.now(),
    }
    this.#jobs.set(job.id, job)
    this.#tellSoon()
    return job
  }

  get = (id: string): MediaJob | undefined => this.#jobs.get(id)

  /** The media PC has taken it. */
  submitted(
    id: string,
    order: Pick<MediaJob, 'runnerId' | 'pc' | 'width' | 'height'> & { seconds?: number },
  ) {
    const job = this.#jobs.get(id)
    if (!job) return
    const seconds = job.kind === 'video' ? (order.seconds ?? null) : null
    this.update(id, { ...order, seconds, status: 'queued', submittedAt: Date.now() })
    if (!this.#poll) this.#pollAfter(Math.min(FIRST_POLL, config.mediaPoll.queue))
  }

  update(id: string, patch: Partial<MediaJob>): void {
    const job = this.#jobs.get(id)
    if (!job) return
    Object.assign(job, patch)
    // A runner's reason may quote the prompt.
    if (job.error && this.#app.store.leavesNoTrace(job.chatId)) job.error = TOLD_IN_CHAT
    if (job.status === 'running') job.startedAt ??= Date.now()
    if (!isUnderWay(job) && !job.endedAt) {
      job.endedAt = Date.now()
      if (job.status === 'done' && job.startedAt)
        this.#durations.learn(job, (job.endedAt - job.startedAt) / 1000)
    }
    this.#tellSoon()
  }

  active(): boolean {
    return this.#jobs.values().some(isUnderWay)
  }

  /** Without an owner, everybody's jobs. */
  snapshot(owner?: string | null): MediaQueueSnapshot {
    const at = Date.now()
    for (const [id, { endedAt }] of this.#jobs) if (endedAt && at - endedAt > KEEP_MS) this.#jobs.delete(id)
    const all = [...this.#jobs.values()].reverse()
    const report = this.#report
    const items = Array.isArray(report?.items) ? report.items.filter(isRecord) : []
    const jobs = all
      .filter((job) => !owner || job.owner === owner)
      .map((job) => {
        const item = items.find((item) => isSame(item, job))
        return viewOf(job, this.#durations.expected(job), at, item)
      })
    const others = items.filter((item) => !all.some((job) => isSame(item, job)))
    const queue = report && {
      pc: report.pc,
      at: report.at,
      others,
      studioWaiting: report.studioWaiting ?? null,
    }
    return { at, jobs, queue }
  }

  #pollAfter(ms: number): void {
    this.#poll = setTimeout(async () => {
      const isActive = this.active()
      this.#report = isActive ? await mediaQueue(this.#app) : null
      this.#tellSoon()
      if (isActive) this.#pollAfter(config.mediaPoll.queue)
      else this.#poll = undefined
    }, ms).unref()
  }

  #tellSoon(): void {
    this.#telling ??= setTimeout(() => {
      this.#telling = undefined
      this.#app.events.emit('media.jobs', this.snapshot())
    }, TELL_AFTER).unref()
  }
}

const isSame = (item: RunnerItem, job: MediaJob) =>
  item.source === OWN_SOURCE && String(item.jobId) === job.runnerId

/** The runner's own figures where it has some; else what experience says. */
function viewOf(job: MediaJob, expectedS: number, at: number, item?: RunnerItem): MediaJobView {
  const view: MediaJobView = { ...job, position: null, progress: 0, etaS: null, elapsedS: 0, expectedS }
  if (item && isUnderWay(job)) {
    view.status = item.status === 'running' ? 'running' : 'queued'
    view.position = item.position ?? null
    view.elapsedS = item.elapsedS ?? 0
    view.expectedS = item.expectedS ?? expectedS
    view.etaS = item.etaS ?? null
  } else if (job.status === 'running') {
    view.position = 0
    view.elapsedS = Math.round((at - (job.startedAt ?? at)) / 1000)
    view.etaS = Math.max(LEAST_LEFT_S, expectedS - view.elapsedS)
  } else if (job.status === 'queued' && job.ahead !== null) {
    view.position = job.ahead
    view.etaS = (job.ahead + 1) * expectedS
  }
  if (view.status === 'running') view.progress = progressOf(view.elapsedS, view.expectedS)
  if (view.status === 'done') view.progress = 1
  return view
}
