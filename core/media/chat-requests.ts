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

const NOT_FOR_THAT =
  "Media is for scenes, products, places and ideas. It doesn't make sexual images or pictures of real, named people."

type Wished = 'kind' | 'description' | 'size' | 'aspect' | 'longEdge' | 'seconds' | 'style' | 'engine'
type ChatMediaRequest = { chatId?: string | null } & { [Field in Wished]?: unknown }

interface Making {
  /** In the media queue. */
  jobId: string
  startedAt: number
  chat: Chat
  words: string
  mediaPc: MediaPc
  order: Omit<Order, 'prompt'>
}

/** Checks the request and starts it. A bad one fails with a sentence, and nothing is started. */
export async function startMedia(app: App, request: ChatMediaRequest) {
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

  const { id, createdAt: startedAt } = app.mediaJobs!.add({
    source: 'Chat',
    chatId: chat.id,
    kind,
    engine,
    label: words,
  })
  postWhenMade(app, chat, {
    what: kind,
    maker: ENGINES[engine].replace('/', ' + '),
    make: () => makeAsJob(app, { jobId: id, startedAt, chat, words, mediaPc, order }),
  })
  return { ...order, ...mediaJob(app, id), chatId: chat.id, startedAt, pc: mediaPc.pc }
}

/** The state of one job, for scripts. */
export function mediaJob(app: App, id: string) {
  const job = app.mediaJobs?.get(id)
  if (!job) return { status: 'gone', note: 'Unknown job' }
  const { status, kind, engine, pc, ahead, fileId = null, error } = job
  const making = `Making the ${kind} on ${pc} with ${ENGINES[engine]}…`
  const notes = {
    writing: 'Writing the prompt with Crouton…',
    queued: ahead ? `Waiting on ${pc} (${ahead} ahead)…` : making,
    running: making,
    done: 'Done',
    failed: error,
  }
  const isMaking = status === 'queued' || status === 'running'
  return { id, status: isMaking ? 'making' : status, note: notes[status], fileId, kind, engine }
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

/** Makes the photo or video, and says in the queue how it ended. */
async function makeAsJob(app: App, making: Making) {
  const jobs = app.mediaJobs!
  try {
    const made = await make(app, making)
    jobs.update(making.jobId, { status: 'done', fileId: made.file.id })
    return made
  } catch (error) {
    jobs.update(making.jobId, { status: 'failed', error: reasonOf(app, error) })
    throw error
  }
}

async function make(app: App, { jobId, startedAt, chat, words, mediaPc, order }: Making) {
  const { kind, engine, style, width, height, seconds } = order
  const { pc } = mediaPc
  const { prompt, by } = await writeScenePrompt(app, words, kind, chat.id)
  const { signal } = app.mediaRequests!
  const made = await orderMedia(app, mediaPc, { ...order, prompt }, { jobId, signal })

  const model = engine === 'flux' && kind === 'photo' ? 'FLUX.2 Klein' : modelName(engine, kind)
  const file = await saveMadeFile(app, {
    ...named(`${slugOf(words, NAME_LENGTH, kind)} (${model})`, made, kind === 'video'),
    ai: { model, prompt, pc, via: 'make_media' },
    owner: chat.owner,
    madeFor: chat,
  })
  const what = kind === 'video' ? `${seconds}-second video with sound` : 'photo'
  const caption = `${STYLES[style]} ${what}, ${width} × ${height}, made with ${model} on ${pc} in ${timeSince(startedAt)}. Prompt written by ${by}. It's AI-made: turn on the platform's AI label if you post it.`
  const length = kind === 'video' && { seconds }
  const parts: MessagePart[] = [
    { type: 'media', file, kind, engine: model, prompt, pc, style, width, height, ...length },
    ...said(caption),
  ]
  return { file, parts }
}
