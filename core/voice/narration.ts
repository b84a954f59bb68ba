/** A text in the owner's own voice, alone or over a video. It arrives later as a message of its own. */
import type { App } from '../../common/app.ts'
import type { Chat } from '../../common/chats/chats.ts'
import type { MessagePart } from '../../common/chats/messages.ts'
import type { FileMeta } from '../../common/files.ts'
import { oneLine } from '../../common/text.ts'
import { saveMadeFile, slugOf } from '../media/made-files.ts'
import { postWhenMade } from '../media/posting.ts'
import { openChat, said } from '../media/replies.ts'
import { uploadBytes } from '../uploads/uploads.ts'
import { reference } from './profile.ts'
import { layOver, speakAs, voiceService } from './voice-service.ts'

const ENGINE = 'Chatterbox'
const TITLE_LENGTH = 30

const FORMS = {
  audio: { stem: 'ai-narration', extension: 'wav', mime: 'audio/wav', where: '' },
  video: { stem: 'ai-narrated', extension: 'mp4', mime: 'video/mp4', where: ', over the video' },
}

interface NarrationRequest {
  chatId?: string | null
  text: string
  videoId?: string
}

interface Narration {
  chat: Chat
  text: string
  voice: Uint8Array
  videoId?: string
}

/** Checks the request and starts it. A bad one fails with a sentence, and nothing is started. */
export async function startNarration(app: App, request: NarrationRequest): Promise<void> {
  const { chatId, videoId } = request
  const chat = openChat(app, chatId)
  const text = oneLine(request.text)
  if (!text) throw new Error('Give the words to say.')
  const voice = await reference(app)
  if (!voice)
    throw new Error(
      "The owner's voice profile has under 5 seconds of speech. Ask them to use the Dictate button a few times first.",
    )
  if (videoId && app.store.fileMeta(videoId)?.kind !== 'video') throw new Error(`${videoId} isn't a video.`)
  postWhenMade(app, chat, {
    what: 'narration',
    maker: ENGINE,
    make: () => narrate(app, { chat, text, voice, videoId }),
  })
}

async function narrate(app: App, narration: Narration): Promise<{ file: FileMeta; parts: MessagePart[] }> {
  const { chat, text, voice, videoId } = narration
  const { signal } = app.mediaRequests!
  const video = videoId && (await uploadBytes(app.store, videoId))
  const [{ pc }, speech] = await Promise.all([voiceService(app), speakAs(app, voice, text, signal)])
  const kind = video ? 'video' : 'audio'
  const { stem, extension, mime, where } = FORMS[kind]
  const file = await saveMadeFile(app, {
    name: `${stem} ${slugOf(text, TITLE_LENGTH, 'speech')} (${ENGINE}).${extension}`,
    mime,
    bytes: video ? await layOver(app, video, speech, signal) : speech,
    ai: { model: ENGINE, voice: 'your voice profile (AI voice)', pc },
    owner: chat.owner,
    madeFor: chat,
  })
  const caption = `Narrated by AI in your voice (${ENGINE} on ${pc})${where}. It's an AI voice, so keep the AI label on if you post it.`
  return {
    file,
    parts: [{ type: 'media', file, kind, engine: ENGINE, pc, ai: true }, ...said(caption)],
  }
}
