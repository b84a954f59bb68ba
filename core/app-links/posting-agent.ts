/** What the agent that prepares and publishes a post is told, and how its answers are read. */
import type { App } from '../../common/app.ts'
import { truncate } from '../../common/text.ts'
import { BROWSING } from '../agents/tool-lists.ts'
import { platformOf } from './platforms.ts'
import type { PostingJob } from './posting.ts'
import { postsChatId } from './posts-chat.ts'

const MAX_STEPS = 60
const SCRIPT_SHOWN = 1500

const TOOLS = [...BROWSING, 'browser_tabs', 'browser_upload_file', 'browser_fill_secret', 'vault_list']

export const PUBLISH =
  'Approved by the user: click the final Post / Share / Publish button now, wait until it has posted, then reply DONE: followed by the link to the new post if you can see one.'
export const DISCARD =
  'The user said no. Discard this post without publishing (close the composer and choose Discard or Delete draft), then reply CANCELLED.'

export const spawnPostingAgent = (app: App, job: PostingJob, file: string | undefined) =>
  app.agents.spawn({
    name: `Post to ${job.platform}: ${job.title}`,
    task: taskOf(job, file, likelyLogins(app, job.platform)),
    tools: ['browser'],
    allow: TOOLS,
    maxSteps: MAX_STEPS,
    parentChatId: postsChatId(app),
    createdBy: 'assistant',
    // Picked up after a restart it might click "Post" again, beside the agent of the job's new run.
    noResume: true,
  })

/** The references of those that name the platform, or no site at all. */
function likelyLogins({ credentials }: App, platform: string): string[] {
  const [word] = platform.toLowerCase().split(' ')
  return (credentials?.list() ?? [])
    .flatMap(({ entries }) => entries)
    .filter(({ service, label, url }) => !url || `${service} ${label} ${url}`.toLowerCase().includes(word))
    .map(({ id }) => `cred:${id}:username / cred:${id}`)
}

function taskOf({ platform, side, caption, script }: PostingJob, file: string | undefined, logins: string[]) {
  const { start, note = '' } = platformOf(platform)
  const likely = logins.length ? ` (likely: ${logins.join('; ')})` : ''
  return [
    "You are preparing a social post for the account's owner in the built-in browser (browser_* tools; you have your own tab).",
    `Platform: ${platform} (the ${side === 'personal' ? 'PERSONAL' : 'PUBLIC'} side). Start at ${start}.`,
    note,
    'Caption, to paste exactly as written (nothing added or removed):',
    '<<<',
    caption,
    '>>>',
    file
      ? `Photo/video to attach: ${file} (use browser_upload_file).`
      : 'No photo or video came with this post. If the platform needs one, stop with BLOCKED: needs a photo or video.',
    script ? `The author's notes for this post (do not paste these): ${truncate(script, SCRIPT_SHOWN)}` : '',
    '',
    'Steps:',
    `1. Open the start page and take a snapshot. If you are not signed in, check vault_list for a login for this platform${likely} and sign in with browser_fill_secret (each fill asks the user). If there is no login for it, stop and reply exactly: SIGN-IN NEEDED: ${platform}.`,
    '2. Start a new post (Create / New post / Upload), attach the file, and paste the caption into the caption box.',
    "3. Go through the platform's screens up to the very last one, but do NOT click the final Post / Share / Publish / Send button.",
    '4. Reply exactly: READY: <one line saying what is filled in and the name of the button that posts it>.',
    'Rules: never click the final publish button unless you are later told it is approved. Stop at CAPTCHAs, phone or email codes, identity checks or warnings, and reply BLOCKED: <what you see>. Never change settings, follow, like, comment or message anyone. Never mention or link the other side.',
  ].join('\n')
}

/** The agent's words count at the start of a line, Markdown aside: "already:" and "not done" say otherwise. */
const READY = /^[ \t>#*_`+-]*READY[*_`]*:[*_`]*[ \t]*(.*)/im
const DONE = /^[ \t>#*_`+-]*DONE[ \t*_`]*(:|$)/im
/** An address ends where a Markdown mark begins. */
const ADDRESS = /https?:\/\/(?:(?!\]\()[^\s<>*`])+/

/** What is filled in; nothing when the answer does not say that the post is ready. */
export const readyLineOf = (answer: string): string | undefined => READY.exec(answer)?.[1]

export const saysDone = (answer: string): boolean => DONE.test(answer)

export const addressIn = (answer: string): string => ADDRESS.exec(answer)?.[0].replace(/[)\].,]+$/, '') ?? ''

export const needsSignIn = (answer: string): boolean => /SIGN-IN NEEDED/i.test(answer)

export const obstacleIn = (answer: string): string => answer.replace(/^BLOCKED:\s*/i, '')
