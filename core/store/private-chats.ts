import { rmSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Chat } from '../../common/chats/chats.ts'
import { tellWatchers } from './chat-watchers.ts'
import { annotationsPath, filePath, metaPath, type PrivateFile, tellSearch } from './files.ts'
import { partsOf, resultFiles } from './results.ts'
import type { Store } from './store.ts'

/** Attachments, pictures of its tools, made media: a chat names them somewhere. */
const contentText = ({ messages, replaced }: Chat) => JSON.stringify([messages, replaced])

/** The memory-only uploads of a chat, with those that wait below its message box. */
function privateFilesOf(store: Store, chat: Chat): PrivateFile[] {
  const text = contentText(chat)
  return [...store.privateFiles.values()].filter(
    ({ meta, chatId }) => chatId === chat.id || text.includes(meta.id),
  )
}

/** An upload goes with the private chat that it was attached in, also when it is never sent. */
export function attachToPrivateChat(store: Store, fileId: string, chatId: string): void {
  const file = store.privateFiles.get(fileId)
  if (file) file.chatId = chatId
  // The upload took longer than the chat lasted.
  if (store.deletedChats.has(chatId)) store.privateFiles.delete(fileId)
}

/** Forgets a private upload that was taken out again; one that was sent stays with its message. */
export function dropUnsentFile(store: Store, id: string): void {
  const isSent = [...store.privateChats.values()].some((chat) => contentText(chat).includes(id))
  if (!isSent) store.privateFiles.delete(id)
}

/** Forgets a deleted chat's uploads, but for those that a branch of it still names. */
export function dropPrivateFiles(store: Store, chat: Chat) {
  const named = new Set([...store.privateChats.values()].flatMap((other) => privateFilesOf(store, other)))
  for (const file of privateFilesOf(store, chat))
    if (!named.has(file)) store.privateFiles.delete(file.meta.id)
}

/** All of a chat that only the memory holds, by the path that it will have. */
function contentOf(store: Store, chat: Chat): Map<string, Uint8Array | string> {
  const content = new Map<string, Uint8Array | string>()
  for (const { meta, buffer, text = buffer, annotations } of privateFilesOf(store, chat)) {
    const path = filePath(store, meta.id)
    content.set(path, buffer)
    content.set(metaPath(store, meta.id), JSON.stringify({ ...meta, private: undefined }, null, 1))
    if (meta.chars !== undefined) content.set(`${path}.txt`, text)
    if (annotations?.length)
      content.set(annotationsPath(store, meta.id), JSON.stringify(annotations, null, 1))
  }
  for (const file of resultFiles(partsOf(chat))) {
    const text = store.privateResults.get(file)
    if (text !== undefined) content.set(join(store.resultsDir, file), text)
  }
  return content
}

export async function persistPrivateChat(store: Store, id: string): Promise<Chat | undefined> {
  const chat = store.privateChats.get(id)
  return chat && (await saveWithUploads(store, chat))
}

/** Saves a chat together with all that only the memory holds. Nothing when it is deleted meanwhile. */
export async function saveWithUploads(store: Store, chat: Chat): Promise<Chat | undefined> {
  const written = new Map<string, Uint8Array | string>()
  const left = () => [...contentOf(store, chat)].filter(([path, content]) => written.get(path) !== content)
  try {
    await mkdir(store.resultsDir, { recursive: true })
    // A running answer, or the person, may change more while this is written.
    for (let files = left(); files.length; files = left())
      for (const [path, content] of files) {
        written.set(path, content)
        await writeFile(path, content)
      }
    if (store.deletedChats.has(chat.id)) return
    joinHistory(store, chat)
    return chat
  } finally {
    // The chat was deleted, or something failed: one that stays private leaves nothing behind.
    if (chat.private) for (const path of written.keys()) rmSync(path, { force: true })
  }
}

/** The chat's own file comes first: when the disk has no room for it, everything is still in memory. */
function joinHistory(store: Store, chat: Chat) {
  const wasPrivate = store.privateChats.delete(chat.id)
  delete chat.private
  try {
    store.saveChat(chat, true)
  } catch (error) {
    if (wasPrivate) stayPrivate(store, chat)
    throw error
  }
  for (const { meta } of privateFilesOf(store, chat)) {
    delete meta.private
    store.privateFiles.delete(meta.id)
    tellSearch(store, 'file', meta.id)
  }
  for (const file of resultFiles(partsOf(chat))) store.privateResults.delete(file)
  if (wasPrivate) tellWatchers(store, (watcher) => watcher.saved?.(chat))
}

function stayPrivate(store: Store, chat: Chat) {
  clearTimeout(store.saveTimers.get(chat.id))
  for (const chats of [store.saveTimers, store.unsaved, store.index]) chats.delete(chat.id)
  chat.private = true
  store.privateChats.set(chat.id, chat)
}
