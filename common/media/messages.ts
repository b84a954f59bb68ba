/** What made pictures, videos and sounds leave in a chat. */
import type { AssistantMessage, ChatMessage, Maker } from '../chats/messages.ts'
import type { FileMeta } from '../files.ts'
import type { ModelRef } from '../models/models.ts'
import type { MediaChoices } from './choices.ts'
import type { Aspect, MediaKind } from './formats.ts'

export interface MediaPart {
  type: 'media'
  file: FileMeta
  kind: MediaKind | 'audio'
  /** The name of the model. */
  engine: string
  pc?: string
  prompt?: string
  style?: string
  width?: number
  height?: number
  seconds?: number
  ai?: true
  edit?: true
  /** All results of an edit, of which `file` is the first. */
  variations?: FileMeta[]
  sourceFile?: FileMeta
  parentFileId?: string
}

export const mediaMaker = (id: string): Maker => ({ provider: 'media', id })

export const mediaPartOf = ({ parts }: AssistantMessage) => parts.find((part) => part.type === 'media')

/** Whether a message is a photo, video or voice, or words about one. */
export const isMediaMessage = ({ source }: ChatMessage) => !!source?.startsWith('media')

/** Whether a message belongs to Direct to media, whose messages never go to a chat model. */
export const isDirectMedia = (message: ChatMessage) => message.source === 'media-direct'

/** The small model on this PC that rewrites the words of Direct to media. */
export const CPU_WRITER = 'CPU prompt writer'
export const CPU_WRITER_REF: ModelRef = { provider: 'local', id: 'cpu-writer-7b', server: 'cpu-coder' }

/** All that a Direct to media reply needs to be made again. */
export interface DirectRequest extends Omit<MediaChoices, 'refine'> {
  /** The person's words. */
  original: string
  prompt: string
  /** Who wrote the prompt. */
  by: string
  retryCount: number
}

/** All that an edit needs to be made again. */
export interface EditSnapshot {
  original: string
  instruction: string
  keep: string
  prompt: string
  by: string
  sourceFileId: string
  parentFileId: string
  variations: number
  strength: string | number
  aspect: Aspect
  engine: 'flux'
  style: 'photoreal'
  retryCount: number
}

export interface Edited {
  ok: true
  jobId: string
  messageId?: string
  files: FileMeta[]
  fileIds: string[]
  parentFileId: string
  prompt: string
  by: string
}

export type EditOutcome = Edited | { ok: false; rule: string; message: string; jobId?: string }
