/** A photo or video that the chat model, or a script, asks for: it arrives later as a message of its own. */
import type { App } from '../../common/app.ts'
import type { Chat } from '../../common/chats/chats.ts'
import type { MessagePart } from '../../common/chats/messages.ts'
import { mediaSettings } from '../../common/media/choices.ts'
import {
  ENGINES,
  type MediaKind,
  modelName,
  SECONDS,
  STYLES,
  withinLimits,
} from '../../common/media/formats.ts'
import { checkMediaPrompt, isNoSceneForChat } from './content-check.ts'
import { writeScenePrompt } from './ladder-writer.ts'
import { named, saveMadeFile, slugOf } from './made-files.ts'
import { type Order, orderMedia } from './orders.ts'
import { postWhenMade } from './posting.ts'
import { LEAST_WORDS, tidyWords } from './prompt-words.ts'
import { openChat, reasonOf, said, timeSince } from './replies.ts'
import { type MediaPc, readyMediaPc } from './runner.ts'

const NAME_LENGTH = 40
const JOBS_KEPT = 200

const NOT_FOR_THAT =
  "Media is for scenes, products, places and ideas. It doesn't make sexual images or pictures of real, named people."

export interface ChatMediaJob extends Omit<Order, 'prompt'> {
  /** The job has the same id in the media queue. */
  id: string
  chatId: string
  status: 'writing' | 'making' | 'done' | 'failed'
  /** How far the job is, for the person. */
  note: string
  startedAt: number
  fileId?: string
  pc: string
}

type Wished = 'kind' | 'description' | 'size' | 'aspect' | 'longEdge' | 'seconds' | 'style' | 'engine'
type ChatMediaRequest = { chatId?: string | null } & { [Field in Wished]?: unknown }

interface Making {
  job: ChatMediaJob
  chat: Chat
  words: string
  mediaPc: MediaPc
  order: Omit<Order, 'prompt'>
}

/** Checks the request and starts it. A bad one fails with a sentence, and nothing is started. */
export async function startMedia(app: App, request: ChatMediaRequest): Promise<ChatMediaJob> {
  const { kind, engine, style } = mediaSettings(request)
  const chat = openChat(app, request.chatId)
  const words = checkedWords(request.description, kind)
  const mediaPc = await readyMediaPc(app, { engine, kind }, (pc) => {
    const lacking = `${ENGINES[engine]} ${kind}s are unavailable on ${pc}`
    return engine === 'qwen'
      ? `${lacking} (Qwen-Image is not installed there yet). Uncheck Qwen to use FLUX/LTX.`
      : `${lacking}.`
  })
  const wish = { ...request, kind, engine, seconds: Number(request.seconds) || SECONDS.usual }
  const order = { engine, kind, style, ...withinLimits(wish, mediaPc.limits) }

  const { id } = app.mediaJobs!.add({ source: 'Chat', chatId: chat.id, kind, engine, label: words })
  const job: ChatMediaJob = {
    id,
    chatId: chat.id,
    ...order,
    status: 'writing',
    note: 'Writing the prompt with Crouton…',
    startedAt: Date.now(),
    pc: mediaPc.pc,
  }
  const { chatJobs } = app.mediaRequests!
  chatJobs.set(id, job)
  if (chatJobs.size > JOBS_KEPT) chatJobs.delete(chatJobs.keys().next().value!)
  postWhenMade(app, chat, {
    what: kind,
    maker: ENGINES[engine].replace('/', ' + '),
    make: () => makeAsJob(app, { job, chat, words, mediaPc, order }),
  })
  return { ...job }
}

/** The state of one job, for scripts. */
export function mediaJob(app: App, id: string) {
  const job = app.mediaRequests?.chatJobs.get(id)
  if (!job) return { status: 'gone', note: 'Unknown job' }
  const { status, note, fileId = null, kind, engine } = job
  return { id, status, note, fileId, kind, engine }
}

function checkedWords(description: unknown, kind: MediaKind): string {
  const words = tidyWords(description)
  if (words.length < LEAST_WORDS)
    throw new Error(`Type what the ${kind} should show in the message box, then press Make.`)
  if (isNoSceneForChat(words)) throw new Error(NOT_FOR_THAT)
  const verdict = checkMediaPrompt(words)
  if (!verdict.ok) throw new Error(verdict.reply)
  return words
}

/** Makes the photo or video, and keeps its job and the queue up to date. */
async function makeAsJob(app: App, making: Making) {
  const { job } = making
  try {
    const made = await make(app, making)
    Object.assign(job, { status: 'done', note: 'Done', fileId: made.file.id })
    app.mediaJobs!.update(job.id, { status: 'done', fileId: made.file.id })
    return made
  } catch (error) {
    Object.assign(job, { status: 'failed', note: reasonOf(app, error) })
    app.mediaJobs!.update(job.id, { status: 'failed', error: job.note })
    throw error
  }
}

async function make(app: App, { job, chat, words, mediaPc, order }: Making) {
  const { kind, engine, style, width, height, seconds } = order
  const { pc } = mediaPc
  const { prompt, by } = await writeScenePrompt(app, words, kind, chat.id)
  const makingNote = `Making the ${kind} on ${pc} with ${ENGINES[engine]}…`
  Object.assign(job, { status: 'making', note: makingNote })
  const made = await orderMedia(
    app,
    mediaPc,
    { ...order, prompt },
    {
      jobId: job.id,
      signal: app.mediaRequests!.signal,
      onProgress(ahead) {
        job.note = ahead ? `Waiting on ${pc} (${ahead} ahead)…` : makingNote
      },
    },
  )

  const model = engine === 'flux' && kind === 'photo' ? 'FLUX.2 Klein' : modelName(engine, kind)
  const file = await saveMadeFile(app, {
    ...named(`${slugOf(words, NAME_LENGTH, kind)} (${model})`, made, kind === 'video'),
    ai: { model, prompt, pc, via: 'make_media' },
    owner: chat.owner,
    madeFor: chat,
  })
  const what = kind === 'video' ? `${seconds}-second video with sound` : 'photo'
  const caption = `${STYLES[style]} ${what}, ${width} × ${height}, made with ${model} on ${pc} in ${timeSince(job.startedAt)}. Prompt written by ${by}. It's AI-made: turn on the platform's AI label if you post it.`
  const length = kind === 'video' && { seconds }
  const parts: MessagePart[] = [
    { type: 'media', file, kind, engine: model, prompt, pc, style, width, height, ...length },
    ...said(caption),
  ]
  return { file, parts }
}
