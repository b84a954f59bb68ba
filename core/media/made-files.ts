/** Keeps what the media PC has made: pictures, clips and voices. */

import type { App } from '../../common/app.ts'
import type { Chat } from '../../common/chats/chats.ts'
import type { FileMeta, Provenance } from '../../common/files.ts'
import { cutEnd } from '../../common/text.ts'
import { savePrivateUpload, saveUpload } from '../uploads/uploads.ts'
import type { MadeBytes } from './runner.ts'

export interface MadeFile extends MadeBytes {
  name: string
  ai: Omit<Provenance, 'madeBy' | 'madeAt'>
  owner?: string | null
  /** The chat's own record, taken when the work began: it still says `private` once such a chat has ended. */
  madeFor?: { private?: boolean }
}

/** An upload that is marked as made by AI. For a private chat it stays in memory. */
export async function saveMadeFile({ store }: App, made: MadeFile): Promise<FileMeta> {
  const { name, mime, bytes, owner, madeFor } = made
  const ai = { madeBy: 'AI', ...made.ai, madeAt: new Date().toISOString() }
  if (!madeFor?.private) return saveUpload(store, name, mime, bytes, owner, ai)
  return Object.assign(await savePrivateUpload(store, name, mime, bytes, owner ?? undefined), { ai })
}

/**
 * After files were posted, or could not be. A private chat may have ended or been saved to the history while they
 * were on their way, and they share its fate; an open gallery hears of all that stay.
 */
export async function settleFiles(
  { store, events }: App,
  chat: Chat | undefined,
  files: FileMeta[],
): Promise<void> {
  if (chat && files.some((file) => file.private)) {
    if (!store.getChat(chat.id)) for (const { id } of files) store.privateFiles.delete(id)
    else if (!chat.private) await store.saveWithUploads(chat)
  }
  if (files.some((file) => !file.private)) events.emit('gallery.updated', { at: Date.now() })
}

/** Words as the beginning of a file name. */
export const slugOf = (words: string, length: number, otherwise: string): string =>
  cutEnd(words.replace(/[^\p{L}\p{N}_ ,.-]/gu, '').trim() || otherwise, length)

const EXTENSIONS = ['mp4', 'png', 'webp']

/** Name and type of a picture or clip, by the type that the runner gave. */
export function named(stem: string, { bytes, mime }: MadeBytes, isVideo = false) {
  const type = /^(image|video)\//.test(mime) ? mime : isVideo ? 'video/mp4' : 'image/jpeg'
  const extension = EXTENSIONS.find((extension) => type.includes(extension)) ?? 'jpg'
  return { name: `${stem}.${extension}`, mime: type, bytes }
}
