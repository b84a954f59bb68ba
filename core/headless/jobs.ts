/** Headless runs that a command line has handed to this copy of the program, and follows from outside. */
import { isAbsolute } from 'node:path'
import type { App } from '../../common/app.ts'
import { errorText, StatusError } from '../../common/errors.ts'
import { uid } from '../../common/ids.ts'
import type { HeadlessSummary } from './output.ts'
import { runHeadlessSwarm } from './run.ts'
import type { SecretValues } from './secrets.ts'
import { normalizeSpec, SpecError } from './spec.ts'

/** Whoever handed a job over asks every few seconds: unread for so long, it has nobody left. */
const READ_WINDOW = 120_000

export interface JobStatus {
  id: string
  status: 'running' | 'done' | 'error'
  progress: string
  summary: HeadlessSummary | null
  error: string | null
  startedAt: number
}

export interface HeadlessJob extends JobStatus {
  endedAt?: number
  /** Somebody has seen it finished. */
  reported?: boolean
}

export interface JobRequest {
  spec?: unknown
  out?: string
  secretValues?: SecretValues
}

export function startHeadlessSwarm(app: App, request: JobRequest): { jobId: string } {
  const { out = '', secretValues } = request
  const spec = normalizeSpec(request.spec)
  if (!isAbsolute(out)) throw new SpecError('out must be an absolute folder.')
  // Whoever sent the job would wait for ever.
  if (app.store.closed) throw new StatusError(503, 'Brennic AI is closing.')

  const job: HeadlessJob = {
    id: uid('hs_'),
    status: 'running',
    progress: 'Starting',
    summary: null,
    error: null,
    startedAt: Date.now(),
  }
  const change = (fields: Partial<HeadlessJob>) => Object.assign(job, fields)
  app.headlessJobs!.set(job.id, job)
  runHeadlessSwarm(app, spec, { out, secretValues, progress: (progress) => change({ progress }) }).then(
    (summary) => change({ status: 'done', summary, endedAt: Date.now() }),
    (error) => change({ status: 'error', error: errorText(error), endedAt: Date.now() }),
  )
  return { jobId: job.id }
}

export function headlessSwarmStatus(app: App, id: string): JobStatus {
  const job = app.headlessJobs!.get(id)
  if (!job) throw new StatusError(404, 'No such headless swarm in this app (it may have restarted).')
  job.reported = job.status !== 'running'
  const { endedAt, reported, ...status } = job
  return status
}

/** How many jobs this process must stay up for. */
export function headlessJobsToWaitFor(app: App): number {
  const isAwaited = ({ endedAt, reported }: HeadlessJob) =>
    !endedAt || (!reported && Date.now() - endedAt < READ_WINDOW)
  return [...app.headlessJobs!.values()].filter(isAwaited).length
}
