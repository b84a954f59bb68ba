/** Where chats show a made file, and what a gallery entry takes from there and from the upload's record. */
import type { Chat } from '../../common/chats/chats.ts'
import type { AssistantMessage } from '../../common/chats/messages.ts'
import type { FileMeta } from '../../common/files.ts'
import type { CurationEntry, GenerationItem } from '../../common/gallery/generations.ts'
import type { DirectRequest, MediaPart } from '../../common/media/messages.ts'

/** A record may also say by itself that its file was made, and in which chat. */
export type UploadRecord = FileMeta & { generated?: boolean; chatId?: string; chatTitle?: string }

export interface Sighting {
  fileId: string
  source: GenerationItem['source']
  place?: Pick<GenerationItem, 'chatId' | 'messageId' | 'chatTitle' | 'owner' | 'createdAt'>
  part?: Partial<MediaPart>
  request?: DirectRequest
}

export const sightingsIn = (chat: Chat): Sighting[] =>
  chat.messages.flatMap((message) => (message.role === 'assistant' ? inAnswer(chat, message) : []))

function inAnswer(chat: Chat, answer: AssistantMessage): Sighting[] {
  const place = {
    chatId: chat.id,
    messageId: answer.id,
    chatTitle: chat.title || 'Untitled',
    owner: chat.owner ?? null,
    createdAt: answer.createdAt || chat.createdAt,
  }
  const request = answer.mediaDirect
  return (answer.parts ?? []).flatMap((part): Sighting[] => {
    if (part.type === 'tool') return (part.images ?? []).map((fileId) => ({ fileId, source: 'tool', place }))
    if (part.type !== 'media' || !part.file?.id) return []
    return [{ fileId: part.file.id, source: 'media', place, part, request }]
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
    chatId: (place ?? record)?.chatId ?? null,
    messageId: place?.messageId ?? null,
    chatTitle: (place ?? record)?.chatTitle ?? '',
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
