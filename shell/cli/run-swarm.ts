import { access, readFile } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'
import { errorText, StatusError } from '../../common/errors.ts'
import { sleep } from '../../common/time.ts'
import { config } from '../../core/config.ts'
import type { JobRequest, JobStatus } from '../../core/headless/jobs.ts'
import { type HeadlessSummary, prepareOutput } from '../../core/headless/output.ts'
import { runHeadlessSwarm } from '../../core/headless/run.ts'
import type { SecretValues } from '../../core/headless/secrets.ts'
import { type HeadlessSpec, normalizeSpec } from '../../core/headless/spec.ts'
import { expandHome } from '../../core/pc/paths.ts'
import { isAlive } from '../../core/system/platform.ts'
import type { CliHost } from './host.ts'
import { readSecret } from './import-secret.ts'
import { type CliResult, EXIT, jsonLine, reasonOf } from './result.ts'
import { callCopy, findInstance, instanceOrLock, NEVER_ANSWERED, type RunningCopy } from './running-copy.ts'

const STATUS_MS = 30_000
/** After so many requests in a row without an answer, the copy may have a new address. */
const MISSES = 6
/** After so many, a copy whose process has gone does not come back by itself. */
const MANY_MISSES = 10 * MISSES
const RESTARTED =
  "the Brennic AI running this job restarted; its agents carry on in the app, but this run's files were not written"
const ENDED =
  "the Brennic AI running this job has ended; its agents carry on when it is started again, but this run's files were not written"
const GOES_ON =
  'nobody waits for this job any more; the running Brennic AI goes on with it, and writes its files'

type Job = Required<JobRequest>

/** Runs the swarm that a file describes: in the copy that runs already, else here. */
export async function runSwarm(
  host: CliHost,
  specPath: string | null,
  out: string | null,
): Promise<CliResult> {
  if (!specPath || !out) return { code: EXIT.badInput, stderr: 'usage: --run-swarm <spec.json> --out <dir>' }
  let job: Job
  try {
    job = await prepareJob(resolve(specPath), resolve(expandHome(out)))
  } catch (error) {
    return jsonLine(EXIT.badInput, { ok: false, error: errorText(error) })
  }
  const place = await instanceOrLock(host)
  if (!place) return failed(EXIT.noApplication, job, NEVER_ANSWERED)
  return place === 'here' ? runHere(host, job) : handOver(host, place, job)
}

const failed = (code: number, { out }: Job, error: string | null) => jsonLine(code, { ok: false, out, error })

const ended = (summary: HeadlessSummary) => jsonLine(summary.ok ? EXIT.done : EXIT.nothingUsable, summary)

/** Paths in the spec lead from its own folder. */
async function prepareJob(specPath: string, out: string): Promise<Job> {
  const failWith = (what: string, describe: (error: unknown) => string) => (error: unknown) => {
    throw new Error(`${what}: ${describe(error)}`)
  }
  const besideSpec = (path: string) => resolve(dirname(specPath), expandHome(path))

  const spec = await readSpec(specPath).catch(failWith(`bad spec ${specPath}`, errorText))
  spec.context_paths = spec.context_paths.map(besideSpec)
  for (const path of spec.context_paths)
    await access(path).catch(failWith(`spec.context_paths ${path}`, reasonOf))
  const secretValues = await readSecrets(spec, besideSpec).catch(failWith('spec.secrets', reasonOf))
  await prepareOutput(out).catch(failWith(`--out ${out}`, reasonOf))
  return { spec, out, secretValues }
}

/** Trimmed, because some editors begin a file with a byte-order mark. */
const readSpec = async (path: string) => normalizeSpec(JSON.parse((await readFile(path, 'utf8')).trim()))

/** The vault is the core's to open. */
async function readSecrets({ secrets }: HeadlessSpec, locate: (path: string) => string) {
  const values: SecretValues = {}
  for (const [slot, { file, env }] of Object.entries(secrets)) {
    if (file) values[slot] = await readSecret(locate(file))
    else if (env) values[slot] = String(process.env[env] ?? '').trim()
  }
  return values
}

/** Writes a line only when it differs from the last one. */
function progressLog(): (text: string) => void {
  let last = ''
  return (text) => {
    if (text !== last) console.error(text)
    last = text
  }
}

async function runHere(host: CliHost, job: Job): Promise<CliResult> {
  const { spec, out, secretValues } = job
  const app = await host.startCore()
  try {
    return ended(await runHeadlessSwarm(app, spec, { out, secretValues, progress: progressLog() }))
  } catch (error) {
    return failed(EXIT.nothingUsable, job, errorText(error))
  }
}

const hasStatus = (error: unknown, status: number) => error instanceof StatusError && error.status === status

async function handOver(host: CliHost, copy: RunningCopy, job: Job): Promise<CliResult> {
  let taken: { jobId: string }
  try {
    taken = await callCopy(copy, 'POST', '/api/headless/swarm', { body: job })
  } catch (error) {
    const code = hasStatus(error, 400) ? EXIT.badInput : EXIT.noApplication
    return failed(code, job, `the running Brennic AI did not take the job: ${errorText(error)}`)
  }
  console.error(`Handed to the running Brennic AI (job ${taken.jobId})`)
  host.ifClosed = failed(EXIT.noApplication, job, GOES_ON)

  const state = await follow(host, copy, taken.jobId)
  if (typeof state === 'string') return failed(EXIT.noApplication, job, state)
  return state.summary ? ended(state.summary) : failed(EXIT.nothingUsable, job, state.error)
}

/** Until the job has ended, however long that takes, or a sentence that says why nobody will ever know. */
async function follow(host: CliHost, first: RunningCopy, jobId: string): Promise<JobStatus | string> {
  const progress = progressLog()
  let copy = first
  let misses = 0
  for (;;) {
    await sleep(config.jobPoll)
    try {
      const state = await callCopy<JobStatus>(copy, 'GET', `/api/headless/swarm/${jobId}`, {
        timeoutMs: STATUS_MS,
      })
      misses = 0
      progress(state.progress)
      if (state.status === 'done' || state.status === 'error') return state
    } catch (error) {
      if (hasStatus(error, 404)) return RESTARTED
      if (++misses % MISSES) continue
      copy = (await findInstance(host.dataDir)) ?? copy
      if (misses >= MANY_MISSES && !isAlive(copy.pid)) return ENDED
    }
  }
}
