import { chmodSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { BookmarkRow, Chat, ChatMeta } from '../../common/chats/chats.ts'
import type { Highlight } from '../../common/chats/messages.ts'
import { errorText } from '../../common/errors.ts'
import type { FileMeta } from '../../common/files.ts'
import type { ModelRef } from '../../common/models/models.ts'
import type { Settings } from '../../common/settings.ts'
import type { Crypt } from '../bridge.ts'
import { IS_WIN } from '../system/platform.ts'
import {
  type AgentRecord,
  clearAgents,
  deleteAgent,
  type LoadOptions,
  loadAgents,
  loadSwarm,
  saveAgent,
} from './agents.ts'
import {
  addMessageHighlight,
  type Bookmarked,
  type BookmarkPatch,
  listBookmarks,
  setMessageBookmark,
} from './bookmarks.ts'
import { bulkPatchChats, unfileFolder } from './bulk.ts'
import type { ChatWatcher } from './chat-watchers.ts'
import { deleteChat, flushAll, getChat, listChats, saveChat, touchChat } from './chats.ts'
import { type ChatOption, createChat } from './create-chat.ts'
import type { Damage } from './damage.ts'
import { addPrivateFile, fileMeta, filePath, type PrivateFile, saveFileMeta } from './files.ts'
import { loadIndex } from './index-file.ts'
import { attachToPrivateChat, dropUnsentFile, persistPrivateChat, saveWithContent } from './private-chats.ts'
import { readResult, saveResult } from './results.ts'
import { loadSecrets, lostKeys, type SecretEntry, secretsPresent, setSecret } from './secrets.ts'
import { openSettings, saveSettings, takeKeysOutOfFile } from './settings.ts'

declare module '../../common/app.ts' {
  interface App {
    store: Store
  }
}

interface StoreOptions {
  /** The store of an organisation in web mode. */
  tenant?: boolean
}

/** On a PC whose home folders are open, other users would read the chats. */
function keepPrivate(folder: string): void {
  try {
    if (!IS_WIN) chmodSync(folder, 0o700)
  } catch (error) {
    console.warn(`Other users of this PC may be able to read ${folder}:`, errorText(error))
  }
}

type SearchHook = (kind: 'chat' | 'file' | 'agent', id: string) => void

/**
 * The data folder: settings, secrets, chats, uploads and agent records. It sends no events; whoever
 * changes something through it does.
 *
 * Chats are live objects: there is one for each chat, everybody changes that one in place, and saves it.
 */
export class Store {
  dir: string
  crypt: Crypt | undefined
  tenant: boolean
  chatsDir: string
  filesDir: string
  agentsDir: string
  trashDir: string
  /** Long tool results, whole. */
  resultsDir: string

  /** Live and complete. Changed through `saveSettings`, which writes whatever stands in it. */
  settings: Settings
  secrets = new Map<string, string>()
  /** Stored secrets that this launch cannot decrypt; they stay in the file as they are. */
  unreadable = new Map<string, SecretEntry>()
  /** The person's own keys and passwords that cannot be read here, until they are entered anew. */
  lostSecrets = new Set<string>()

  /** Every saved chat, archived ones included. */
  index = new Map<string, ChatMeta>()
  chatCache = new Map<string, WeakRef<Chat>>()
  /** Chats with changes that no file has yet. */
  unsaved = new Map<string, Chat>()
  saveTimers = new Map<string, NodeJS.Timeout>()
  /** Whoever still holds one of these must not bring it back. */
  deletedChats = new Set<string>()
  dueWrites: Promise<void> = Promise.resolve()
  indexTimer: NodeJS.Timeout | undefined
  /** Counts the writes of the index, so that a slow one notices a later one. */
  indexWrites = 0

  /** Private chats and all that belongs to them live in memory only. */
  privateChats = new Map<string, Chat>()
  privateFiles = new Map<string, PrivateFile>()
  privateResults = new Map<string, string>()

  searchHook: SearchHook | undefined
  chatWatchers: ChatWatcher[] = []
  /** Damaged files wait here until there is a way to tell the person of them. */
  untoldDamage: Damage[] = []
  tellDamage = (damage: Damage): void => void this.untoldDamage.push(damage)
  closed = false

  constructor(dir: string, crypt?: Crypt | null, { tenant = false }: StoreOptions = {}) {
    this.dir = dir
    this.crypt = crypt ?? undefined
    this.tenant = tenant
    this.chatsDir = join(dir, 'chats')
    this.filesDir = join(dir, 'files')
    this.agentsDir = join(dir, 'agents')
    this.trashDir = join(dir, 'trash')
    this.resultsDir = join(dir, 'tool-results')
    for (const folder of [this.chatsDir, this.filesDir, this.agentsDir])
      mkdirSync(folder, { recursive: true })
    keepPrivate(dir)
    this.settings = openSettings(this)
    loadSecrets(this)
    takeKeysOutOfFile(this)
    loadIndex(this)
  }

  /** Puts the patch over the settings, key by key: a record in it replaces the stored one whole. */
  saveSettings(patch?: Partial<Settings> | null): Settings {
    return saveSettings(this, patch)
  }

  /** The value of a secret slot, or an empty text. */
  getSecret(name: string): string {
    return this.secrets.get(name) ?? ''
  }

  getSecretJson<T = any>(name: string): T | undefined {
    try {
      return JSON.parse(this.getSecret(name))
    } catch {
      return undefined
    }
  }

  /**
   * An empty value removes the slot; what is no text is kept as JSON. A value that the person has not chosen
   * `standsIn`: while the keyring is locked it serves, and gives way to the old one once that can be read.
   */
  setSecret(name: string, value: unknown, { standsIn = false } = {}): void {
    setSecret(this, name, value, standsIn)
  }

  /** A key that the program makes for itself at its first use. */
  ownSecret(name: string, make: () => string): string {
    if (!this.getSecret(name)) this.setSecret(name, make(), { standsIn: true })
    return this.getSecret(name)
  }

  /** Which slots are set, as the interface may know it. */
  secretsPresent(): Record<string, boolean> {
    return secretsPresent(this)
  }

  /** Those that are saved but cannot be read here, as the interface may know it. */
  lostKeys(): string[] {
    return lostKeys(this)
  }

  /** Pinned chats first, then the latest change first. */
  listChats(includeArchived = false): ChatMeta[] {
    return listChats(this, includeArchived)
  }

  getChat(id: string): Chat | undefined {
    return getChat(this, id)
  }

  chatOwner(id: string): string | undefined {
    return (this.privateChats.get(id) ?? this.index.get(id))?.owner
  }

  /** `rest` is a record of options; texts are understood as a language, a tutor or a persona. */
  createChat(model: ModelRef, owner?: string | null, projectId?: string | null, ...rest: ChatOption[]): Chat {
    return createChat(this, model, owner, projectId, rest)
  }

  /** Writes the chat at once, or 1.5 seconds after its first unsaved change. Null when it has been deleted. */
  saveChat(chat: Chat, immediate = false): ChatMeta | null {
    return saveChat(this, chat, immediate)
  }

  /** For each piece of streamed text: sees to it that the chat is written soon, and costs next to nothing. */
  touchChat(chat: Chat): void {
    touchChat(this, chat)
  }

  /** Moves the chat to the trash; of a private chat nothing remains. */
  deleteChat(id: string): void {
    deleteChat(this, id)
  }

  /** Is told when a chat is deleted, and when a private one ends or is saved. */
  watchChats(watcher: ChatWatcher): void {
    this.chatWatchers.push(watcher)
  }

  /** Saves a private chat to the history, with its uploads and long results. */
  persistPrivateChat(id: string): Promise<Chat | undefined> {
    return persistPrivateChat(this, id)
  }

  /** For a saved chat that was sent an upload of its private time: saves that as well. */
  async saveWithUploads(chat: Chat): Promise<void> {
    await saveWithContent(this, chat)
  }

  /**
   * Whether what comes out of a chat may only be kept in memory: the chat is private, or was deleted while
   * it still answered.
   */
  leavesNoTrace(chatId: string | null | undefined): boolean {
    return this.privateChats.has(chatId ?? '') || this.deletedChats.has(chatId ?? '')
  }

  bulkPatchChats(
    ids: unknown,
    action: unknown,
    value?: unknown,
  ): Promise<{ metas: ChatMeta[]; deleted: string[] }> {
    return bulkPatchChats(this, ids, action, value)
  }

  /** Takes every chat out of a folder that is being deleted. */
  unfileFolder(folderId: string | null | undefined): Promise<ChatMeta[]> {
    return unfileFolder(this, folderId)
  }

  listBookmarks(options?: { owner?: string | null }): Promise<BookmarkRow[]> {
    return listBookmarks(this, options?.owner)
  }

  setMessageBookmark(chatId: string, msgId: string, patch: BookmarkPatch): Bookmarked | undefined {
    return setMessageBookmark(this, chatId, msgId, patch)
  }

  addMessageHighlight(
    chatId: string,
    msgId: string,
    text: string,
  ): (Bookmarked & { highlight: Highlight | null }) | undefined {
    return addMessageHighlight(this, chatId, msgId, text)
  }

  /** Where the bytes of an upload lie. */
  filePath(id: string): string {
    return filePath(this, id)
  }

  fileMeta(id: string): FileMeta | undefined {
    return fileMeta(this, id)
  }

  saveFileMeta(meta: FileMeta): void {
    saveFileMeta(this, meta)
  }

  /** Keeps an upload of a private chat, which is never written. */
  addPrivateFile(meta: FileMeta, bytes: Uint8Array, text?: string): FileMeta {
    return addPrivateFile(this, meta, bytes, text)
  }

  attachToPrivateChat(fileId: string, chatId: string): void {
    attachToPrivateChat(this, fileId, chatId)
  }

  dropUnsentFile(id: string): void {
    dropUnsentFile(this, id)
  }

  getPrivateFile(id: string): PrivateFile | undefined {
    return this.privateFiles.get(id)
  }

  /** Keeps a long tool result whole and gives the file name it got, which is new each time. */
  saveResult(callId: string, text: string, isPrivate = false): Promise<string> {
    return saveResult(this, callId, text, isPrivate)
  }

  /** A long tool result by its file name; private ones too. */
  readResult(file: string): Promise<string | undefined> {
    return readResult(this, file)
  }

  saveAgent(agent: AgentRecord): void {
    saveAgent(this, agent)
  }

  /** The newest agents, and every older one that `keep` accepts; old finished ones move to the archive. */
  loadAgents<T extends AgentRecord>(
    limit?: number,
    keep?: (agent: T) => boolean,
    options?: LoadOptions,
  ): T[] {
    return loadAgents(this, limit, keep, options)
  }

  clearAgents<T extends AgentRecord>(fits: (agent: T) => boolean): Promise<void> {
    return clearAgents(this, fits)
  }

  loadSwarm<T extends AgentRecord>(swarmId: string): Promise<T[]> {
    return loadSwarm(this, swarmId)
  }

  deleteAgent(id: string): void {
    deleteAgent(this, id)
  }

  /** Is told of every change that the search index wants to know. */
  setSearchHook(hook: SearchHook): void {
    this.searchHook = hook
  }

  /** Writes all that waits to be written. */
  flushAll(): void {
    flushAll(this)
  }

  /** The last word of a shut-down: from here on, no chat and no agent is written. */
  close(): void {
    this.flushAll()
    this.closed = true
  }
}
