/** Changes a picture by words. The source stays as it is; every variation is a new file that names it as parent. */
import type { App } from '../../common/app.ts'
import type { Chat } from '../../common/chats/chats.ts'
import type { FileMeta } from '../../common/files.ts'
import { type Aspect, aspectIn, nearestAspect } from '../../common/media/formats.ts'
import { CPU_WRITER, type EditOutcome, type EditSnapshot, mediaPartOf } from '../../common/media/messages.ts'
import { clampTo } from '../../common/numbers.ts'
import { pictureCopy, UNSEEN_PICTURE } from '../uploads/pictures.ts'
import type { PictureCopy } from '../uploads/reader/picture.ts'
import { canUseFile, isImageFile } from '../uploads/uploads.ts'
import { checkEditPrompt } from './content-check.ts'
import { type Edit, makeEdit, postEditReply } from './edit-making.ts'
import { rewriteEditPrompt } from './ladder-writer.ts'
import { LEAST_WORDS, tidyWords, type Written } from './prompt-words.ts'
import { openChat, replyIn } from './replies.ts'
import { MediaPcError, readyMediaPc } from './runner.ts'

const MAX_KEEP = 500
const VARIATIONS = { least: 1, most: 4 }

interface EditRequest {
  /** Without a chat the edit runs and posts nothing. */
  chatId?: string | null
  sourceFileId?: string | null
  maskFileId?: string | null
  instruction?: unknown
  /** What must stay identical. */
  keep?: unknown
  variations?: unknown
  /** `subtle`, `strong` or a number. */
  strength?: string | number | null
  aspect?: unknown
  owner?: string | null
  /** Of an edit that is tried again. */
  preset?: Written
  retryCount?: number
}

/** A reason not to begin, in a sentence for the person. */
class Refusal extends Error {
  rule: string

  constructor(rule: string, sentence: string) {
    super(sentence)
    this.rule = rule
  }
}

/** Answers when the variations are saved or the edit has failed, which may take minutes. */
export async function editMedia(app: App, request: EditRequest): Promise<EditOutcome> {
  const chat = request.chatId ? openChat(app, request.chatId) : undefined
  try {
    return await makeEdit(app, await prepare(app, request, chat))
  } catch (error) {
    if (error instanceof Refusal || error instanceof MediaPcError) return refuse(app, chat, error)
    throw error
  }
}

/** The same edit of the same picture once more: siblings of the earlier variations. */
export async function retryEdit(
  app: App,
  chatId?: string | null,
  messageId?: string | null,
  owner?: string | null,
): Promise<EditOutcome> {
  const chat = openChat(app, messageId && chatId)
  const reply = replyIn(chat, messageId!)
  if (!reply) throw new Error('That edited image was not found.')
  const kept = reply.mediaEdit
  const prompt = kept?.prompt || mediaPartOf(reply)?.prompt
  if (!prompt || !kept?.sourceFileId) {
    const message = "I couldn't find the edit to try again. Pick the image and send the edit again."
    return refuse(app, chat, { rule: 'missing-prompt', message })
  }
  return editMedia(app, {
    ...kept,
    chatId,
    owner,
    instruction: kept.instruction || kept.original,
    preset: { prompt: tidyWords(prompt), by: kept.by || CPU_WRITER },
    retryCount: (kept.retryCount ?? 0) + 1,
  })
}

function refuse(app: App, chat: Chat | undefined, { rule, message }: { rule: string; message: string }) {
  postEditReply(app, chat, message)
  return { ok: false as const, rule, message }
}

async function prepare(app: App, request: EditRequest, chat: Chat | undefined): Promise<Edit> {
  const source = sourceOf(app, request)
  const picture = await pictureCopy(app.store, source.id)
  if (!picture) throw new Refusal('source', UNSEEN_PICTURE)
  const mask = maskOf(app, request)
  const instruction = tidyWords(request.instruction)
  const keep = tidyWords(request.keep, MAX_KEEP)
  if (instruction.length < LEAST_WORDS)
    throw new Refusal('short', 'Type what should change in the image, then send it again.')
  assertAllowed(`${instruction} ${keep}`)
  if (request.preset) assertAllowed(request.preset.prompt)

  // Asked before the prompt is written: nobody should wait for a model to learn that the PC is off.
  const lacks = (pc: string) => `FLUX/LTX photos are unavailable on ${pc}.`
  const mediaPc = await readyMediaPc(app, { engine: 'flux', kind: 'photo' }, lacks)
  const written = request.preset ?? (await rewriteEditPrompt(app, instruction, keep, chat?.id))
  assertAllowed(written.prompt)

  const snapshot: EditSnapshot = {
    original: instruction,
    instruction,
    keep,
    ...written,
    sourceFileId: source.id,
    parentFileId: source.id,
    variations: clampTo(Math.floor(Number(request.variations) || VARIATIONS.most), VARIATIONS),
    strength: request.strength ?? 'subtle',
    aspect: aspectIn(request.aspect) ?? (await shapeOf(picture)),
    engine: 'flux',
    style: 'photoreal',
    retryCount: request.retryCount ?? 0,
  }
  return { chat, source, mask, mediaPc, snapshot, owner: request.owner }
}

async function shapeOf({ whole }: PictureCopy): Promise<Aspect> {
  const { default: sharp } = await import('sharp')
  const { width, height } = await sharp(Buffer.from(whole, 'base64')).metadata()
  return nearestAspect(width, height)
}

function assertAllowed(text: string): void {
  const verdict = checkEditPrompt(text)
  if (!verdict.ok) throw new Refusal(verdict.rule, verdict.reply)
}

function sourceOf({ store }: App, { sourceFileId, owner }: EditRequest): FileMeta {
  const source = store.fileMeta(sourceFileId ?? '')
  if (!source || !isImageFile(source)) {
    const sentence =
      'That file is not an image I can edit. Attach a photo or pick an AI image from this chat.'
    throw new Refusal('source', sentence)
  }
  if (!canUseFile(source, owner))
    throw new Refusal('owner', 'That image belongs to another person, so I cannot edit it here.')
  return source
}

function maskOf({ store }: App, { maskFileId, owner }: EditRequest): FileMeta | undefined {
  if (!maskFileId) return
  const mask = store.fileMeta(maskFileId)
  if (mask?.kind !== 'image') throw new Refusal('source', 'That mask is not an image.')
  if (!canUseFile(mask, owner)) throw new Refusal('owner', 'That mask belongs to another person.')
  return mask
}
