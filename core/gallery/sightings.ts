/** Where chats show a made file, and what a gallery entry takes from there and from the upload's record. */
import type { Chat, ChatMeta } from '../../common/chats/chats.ts'
import type { AssistantMessage } from '../../common/chats/messages.ts'
import type { FileMeta } from '../../common/files.ts'
import type { CurationEntry, GenerationItem } from '../../common/gallery/generations.ts'
import type { DirectRequest, MediaPart } from '../../common/media/messages.ts'

/** Older records say only so that their file was made. */
export type UploadRecord = FileMeta & { generated?: boolean }

export interface Sighting {
  fileId: string
  source: GenerationItem['source']
  place?: Partial<Pick<GenerationItem, 'chatId' | 'messageId' | 'chatTitle' | 'owner' | 'createdAt'>>
  part?: Partial<MediaPart>
  request?: Pick<DirectRequest, 'prompt' | 'original' | 'engine'>
}

const placeIn = (chat: Chat | ChatMeta) => ({
  chatId: chat.id,
  chatTitle: chat.title || 'Untitled',
  owner: chat.owner ?? null,
})

/** For a file that no message names. `chat` is the one that it was made for, while that is there. */
export const sightingOfUpload = (fileId: string, chat?: ChatMeta): Sighting => ({
  fileId,
  source: 'file',
  place: chat && placeIn(chat),
})

export const sightingsIn = (chat: Chat): Sighting[] =>
  chat.messages.flatMap((message) => (message.role === 'assistant' ? inAnswer(chat, message) : []))

function inAnswer(chat: Chat, answer: AssistantMessage): Sighting[] {
  const place = { ...placeIn(chat), messageId: answer.id, createdAt: answer.createdAt || chat.createdAt }
  const request = answer.mediaDirect ?? answer.mediaEdit
  return (answer.parts ?? []).flatMap((part): Sighting[] => {
    if (part.type === 'tool') return (part.images ?? []).map((fileId) => ({ fileId, source: 'tool', place }))
    if (part.type !== 'media' || !part.file?.id) return []
    const files = part.variations ?? [part.file]
    return files.map((file) => ({
      fileId: file.id,
      source: 'media',
      place,
      part: { ...part, file },
      request,
    }))
  })
}

export type Generation = Omit<GenerationItem, keyof CurationEntry | 'missing'>

export function generationOf(sighting: Sighting, record: UploadRecord | undefined): Generation {
  const { fileId, source, place, part = {}, request } = sighting
  const file: Partial<FileMeta> = record ?? part.file ?? {}
  const isScreenshot = source === 'tool'
  const made = isScreenshot ? undefined : file.ai
  const kind = (['video', 'audio'] as const).find((kind) => kind === part.kind || kind === file.kind)
  const model = made?.model || part.engine || ''
  return {
    fileId,
    kind: kind ?? 'photo',
    name: file.name || (isScreenshot ? 'screenshot' : 'media'),
    mime: file.mime || (isScreenshot ? 'image/jpeg' : ''),
    size: file.size || 0,
    createdAt: file.createdAt || place?.createdAt || 0,
    chatId: place?.chatId ?? null,
    messageId: place?.messageId ?? null,
    chatTitle: place?.chatTitle ?? '',
    owner: (place ?? record)?.owner ?? null,
    prompt: part.prompt || made?.prompt || request?.prompt || '',
    original: request?.original || '',
    model,
    engine: part.engine || (!model && request?.engine) || '',
    pc: part.pc || made?.pc || '',
    width: part.width || 0,
    height: part.height || 0,
    seconds: part.seconds || 0,
    style: part.style || '',
    source,
  }
}
