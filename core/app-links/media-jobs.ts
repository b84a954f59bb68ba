/** The photos and videos that linked apps want made, one after the other on this PC's ComfyUI. */
import type { AppLink } from '../../common/app-links.ts'
import { textOf } from '../../common/text.ts'
import { checkMediaPrompt } from '../media/content-check.ts'
import type { AppLinks } from './app-links.ts'
import { comfyUp, runComfy } from './comfy.ts'
import { fluxWorkflow, ltxWorkflow, withPhotoStyle } from './comfy-graphs.ts'
import {
  type Content,
  claimJob,
  currentLink,
  failureText,
  type Job,
  listJobs,
  reportJob,
  safeInName,
  uploadResult,
} from './link-api.ts'

const MAX_JOBS_IN_A_RUN = 200
const FAILURE_SENT = 380

/** A job that is made again, after a restart, gives the same picture. */
const SEED_FACTOR = 7919
const SEED_RANGE = 2 ** 31 - 1

interface AppLinkMediaJob extends Job {
  /** A photo unless it is "video". */
  kind?: string
  prompt?: string
  width?: number
  height?: number
  seconds?: number
}

/** Does nothing while it is at work already, or ComfyUI is not. Never fails. */
export async function renderMediaJobs(links: AppLinks, candidates: AppLink[]): Promise<void> {
  if (links.isRendering || !candidates.some((link) => rendersFor(links, link))) return
  links.isRendering = true
  if (await comfyUp()) {
    // An app whose list fails is asked again after the next poll.
    for (const link of candidates) await workOff(links, link).catch(() => {})
  }
  links.isRendering = false
}

const rendersFor = (links: AppLinks, link: AppLink) =>
  !links.app.restarting && (currentLink(links, link)?.media ?? false) !== false

async function workOff(links: AppLinks, link: AppLink): Promise<void> {
  const refusedInThisRun = new Set<unknown>()
  for (let count = 0; count < MAX_JOBS_IN_A_RUN && rendersFor(links, link); count++) {
    const jobs = await listJobs<AppLinkMediaJob>(links, link, 'media-jobs')
    const lost = stillLost(links, link, jobs)
    const job = jobs.find((job) => isOpen(link, job) && !lost.has(job.id) && !refusedInThisRun.has(job.id))
    // Once ComfyUI is closed, every job that waits would be claimed, only to fail.
    if (!job || !(await comfyUp())) return
    try {
      if (job.status === 'claimed' || (await claimJob(links, link, 'media-jobs', job))) {
        await uploadResult(links, link, job, await render(job, links.signal))
      } else {
        lost.add(job.id)
        refusedInThisRun.add(job.id)
      }
    } catch (error) {
      const note = failureText(links.app, error).slice(0, FAILURE_SENT)
      await reportJob(links, link, 'media-jobs', job, { status: 'failed', note })
    }
  }
}

/** A claimed job is this PC's own, from before a restart, unless the app says whose it is. */
const isOpen = (link: AppLink, { status, deviceId }: AppLinkMediaJob) =>
  status === 'queued' || (status === 'claimed' && (deviceId == null || deviceId === link.deviceId))

/** A job is the other PC's for as long as it is listed as claimed. */
function stillLost({ lostClaims }: AppLinks, link: AppLink, jobs: AppLinkMediaJob[]): Set<unknown> {
  const claimed = new Set<unknown>(jobs.filter(({ status }) => status === 'claimed').map(({ id }) => id))
  const lost = claimed.intersection(lostClaims.get(link.id) ?? new Set())
  lostClaims.set(link.id, lost)
  return lost
}

function render(
  { id, kind, prompt, width, height, seconds }: AppLinkMediaJob,
  signal: AbortSignal,
): Promise<Content> {
  const isVideo = kind === 'video'
  const order = {
    prompt: textOf(prompt),
    width: Number(width) || 0,
    height: Number(height) || 0,
    seconds: Number(seconds) || undefined,
    seed: (Number(id) * SEED_FACTOR) % SEED_RANGE || 0,
    prefix: `app-media/${safeInName(kind)}-${safeInName(id)}`,
  }
  const verdict = checkMediaPrompt(isVideo ? order.prompt : withPhotoStyle(order.prompt))
  if (!verdict.ok) throw new Error(verdict.reply)
  return isVideo
    ? runComfy(ltxWorkflow(order), 'video', signal)
    : runComfy(fluxWorkflow(order), 'photo', signal)
}
