/** One post, from the app's list to the platform. Nothing is published without a yes, in the app or on this PC. */
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { Agent } from '../../common/agents/agent.ts'
import type { AppLink } from '../../common/app-links.ts'
import { textOf, truncate } from '../../common/text.ts'
import { lentFiles } from '../browser/lent-files.ts'
import { config } from '../config.ts'
import type { AppLinks } from './app-links.ts'
import {
  claimJob,
  currentLink,
  download,
  failureText,
  type Job,
  type Report,
  reportJob,
  safeInName,
} from './link-api.ts'
import { mayBeOnline, setMayBeOnline } from './maybe-online.ts'
import {
  addressIn,
  DISCARD,
  needsSignIn,
  obstacleIn,
  PUBLISH,
  readyLineOf,
  saysDone,
  spawnPostingAgent,
} from './posting-agent.ts'
import { note, postsChatId } from './posts-chat.ts'

/** Characters. */
const REASON_SHOWN = 300

const MAY_BE_ONLINE = 'This post may already be online from an earlier try: check before you post it again.'

const EXTENSIONS = new Map([
  ['image/jpeg', 'jpg'],
  ['image/png', 'png'],
  ['image/webp', 'webp'],
  ['image/gif', 'gif'],
  ['video/mp4', 'mp4'],
  ['video/quicktime', 'mov'],
])

export interface PostingJob extends Job {
  platform: string
  title: string
  caption: string
  /** The author's notes; they are not posted. */
  script?: string
  /** "personal", or else the public side. */
  side?: string
  approved?: boolean
  approvedBy?: string
  /** The path of the post's photo or video at the app. */
  mediaUrl?: string
}

interface Post {
  links: AppLinks
  link: AppLink
  job: PostingJob
  /** The path of the post's photo or video on this PC. */
  file?: string
  /** An earlier run may have published it. */
  isRepeat?: boolean
}

/** An update has ended the agent. The app is told nothing, and so lists the job again. */
class CutOff extends Error {}

/** Never fails: the app and the chat are told instead. */
export async function runPostingJob(links: AppLinks, link: AppLink, listed: PostingJob): Promise<void> {
  const post: Post = { links, link, job: withTexts(listed) }
  try {
    const claimed = listed.status === 'queued' ? await claimJob(links, link, 'jobs', listed) : listed
    if (!claimed) return
    post.job = withTexts(claimed)
    await prepareAndPublish(post)
  } catch (error) {
    if (error instanceof CutOff || links.signal.aborted) return
    const failure = failureText(links.app, error)
    await report(post, { status: 'failed', note: failure.slice(0, REASON_SHOWN) })
    await note(links, `Couldn't prepare the ${nameOf(post)}: ${failure}`)
  }
}

async function prepareAndPublish(post: Post): Promise<void> {
  const { links, link, job } = post
  if (job.status === 'posting') setMayBeOnline(links.app, link, job, true)
  post.isRepeat = mayBeOnline(links.app, link, job)
  post.file = await fetchMedia(post)
  await note(links, firstNote(post))
  links.signal.throwIfAborted()

  const agent = spawnPostingAgent(links.app, job, post.file)
  await report(post, { status: 'claimed', note: 'Preparing in the browser' })
  const answer = await answerOf(post, agent, config.postingPatience.prepare)
  const readyLine = agent.status === 'done' ? readyLineOf(answer) : undefined
  if (readyLine === undefined) return tellNotReady(post, answer)

  if (isApprovedInApp(post)) await publish(post, agent, `Approved in ${link.app}`)
  else if (await isAllowedHere(post, readyLine)) await publish(post, agent, 'Approved on the PC')
  else await discard(post, agent)
}

const withTexts = (job: PostingJob): PostingJob => ({
  ...job,
  platform: textOf(job.platform),
  title: textOf(job.title),
  caption: textOf(job.caption),
})

const nameOf = ({ job }: Post) => `${job.platform} post "${job.title}"`

const report = ({ links, link, job }: Post, status: Report) => reportJob(links, link, 'jobs', job, status)

/** The yes in the app is for one post, and counts only while the app is linked. */
const isApprovedInApp = ({ links, link, job, isRepeat }: Post) =>
  job.approved === true && !isRepeat && !!currentLink(links, link)

async function fetchMedia({ links, link, job }: Post): Promise<string | undefined> {
  if (!job.mediaUrl) return
  const reply = await download(links, link, textOf(job.mediaUrl))
  const [type] = (reply.headers.get('content-type') ?? '').toLowerCase().split(';')
  const folder = join(links.app.store.dir, 'app-link-media')
  const file = join(folder, `job-${safeInName(job.id)}.${EXTENSIONS.get(type.trim()) ?? 'bin'}`)
  await mkdir(folder, { recursive: true })
  await writeFile(file, reply.body ?? '')
  lentFiles.add(file)
  return file
}

function firstNote(post: Post): string {
  const { app } = post.link
  const { platform, title, approvedBy } = post.job
  if (isApprovedInApp(post)) {
    const by = approvedBy ? ` by ${approvedBy}` : ''
    return `**${app}: posting to ${platform}** "${title}". Approved in ${app}${by}, so it posts by itself; watch it in the Browser panel.`
  }
  const text = `**${app}: new ${platform} post** "${title}". Preparing it in the Browser panel. I'll ask before anything is posted.`
  return post.isRepeat ? `${text} ${MAY_BE_ONLINE}` : text
}

/** An agent's answer; empty when it is still at work after that time, and is left to it. */
async function answerOf({ links }: Post, agent: Agent, patience: number): Promise<string> {
  await links.app.agents.wait([agent.id], patience, links.signal)
  if (links.signal.aborted || agent.status === 'interrupted') throw new CutOff()
  return (agent.result || agent.error || '').trim()
}

async function tellNotReady(post: Post, answer: string): Promise<void> {
  const reason = needsSignIn(answer)
    ? `Sign in to ${post.job.platform} in the Browser panel (or save a login in Settings > Apps & logins), then send it again from ${post.link.app}.`
    : truncate(obstacleIn(answer), REASON_SHOWN) || 'The agent stopped.'
  await report(post, { status: 'failed', note: reason })
  await note(post.links, `The ${nameOf(post)} wasn't posted${post.isRepeat ? ' again' : ''}: ${reason}`)
}

/** Asks each time, whatever is trusted, and waits for as long as it takes. */
async function isAllowedHere(post: Post, readyLine: string): Promise<boolean> {
  const { links, link, job, file, isRepeat } = post
  const { app, signal } = links
  const { platform, title, caption } = job
  await report(post, { status: 'ready', note: 'Waiting for your OK on the PC' })
  await note(
    links,
    `The ${nameOf(post)} is ready in the Browser panel: ${readyLine}\nSay "click Allow" on the approval card to post it, or "click Deny" to discard it.`,
  )
  signal.throwIfAborted()
  const summary = [
    `Post to ${platform} now?${isRepeat ? ` ${MAY_BE_ONLINE}` : ''}`,
    '',
    // Indented, none of its lines passes for one of ours.
    `"${caption.replaceAll('\n', '\n  ')}"`,
    '',
    ...(file ? [`With ${basename(file)}.`] : []),
    readyLine,
  ]
  const answer = await app.approvals.request({
    tool: 'publish_post',
    risk: 'publish',
    args: { platform, title },
    summary: summary.join('\n'),
    labels: { allow: 'Allow', deny: 'Deny' },
    ctx: { chatId: postsChatId(app), via: link.app },
    signal,
  })
  // A quit takes the card back, which is no answer.
  signal.throwIfAborted()
  return answer === 'allow'
}

async function discard(post: Post, agent: Agent): Promise<void> {
  const { agents } = post.links.app
  agents.message(agent.id, DISCARD)
  await agents.wait([agent.id], config.postingPatience.discard, post.links.signal)
  await report(post, { status: 'cancelled', note: 'You said no on the PC' })
  await note(post.links, `OK, the ${nameOf(post)} was not posted${post.isRepeat ? ' again' : ''}.`)
}

async function publish(post: Post, agent: Agent, approval: string): Promise<void> {
  const { links, link, job, file } = post
  await report(post, { status: 'posting', note: approval })
  links.signal.throwIfAborted()
  setMayBeOnline(links.app, link, job, true)
  links.app.agents.message(agent.id, PUBLISH)
  const answer = await answerOf(post, agent, config.postingPatience.publish)

  if (agent.status !== 'done' || !saysDone(answer)) {
    const reason = truncate(answer, REASON_SHOWN)
    await report(post, { status: 'failed', note: reason || 'Posting did not finish' })
    return note(links, `Posting to ${job.platform} didn't finish: ${reason} Check the Browser panel.`)
  }
  const url = addressIn(answer)
  const isKnown = await report(post, { status: 'done', url, note: 'Posted from the PC' })
  const inApp = isKnown ? 'now shows it as posted' : 'could not be told, and may send it again'
  await note(links, `Posted to ${job.platform}: "${job.title}"${url && ` ${url}`}. ${link.app} ${inApp}.`)
  // The post is out: what fails in the clearing up must not be told as its failure.
  await Promise.allSettled([
    file && rm(file, { force: true }),
    isKnown && Promise.try(setMayBeOnline, links.app, link, job, false),
  ])
}
