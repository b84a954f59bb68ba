import { chmodSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Chat, ChatMeta } from '../../common/chats/chats.ts'
import { errorText } from '../../common/errors.ts'
import type { Settings } from '../../common/settings.ts'
import type { Crypt } from '../bridge.ts'
import { methodsOf } from '../system/methods.ts'
import { IS_WIN } from '../system/platform.ts'
import { clearAgents, deleteAgent, loadAgents, loadSwarm, saveAgent } from './agents.ts'
import { addMessageHighlight, listBookmarks, setMessageBookmark } from './bookmarks.ts'
import { bulkPatchChats, unfileFolder } from './bulk.ts'
import type { ChatWatcher } from './chat-watchers.ts'
import { deleteChat, flushAll, getChat, listChats, saveChat, touchChat } from './chats.ts'
import { createChat } from './create-chat.ts'
import type { Damage } from './damage.ts'
import { addPrivateFile, fileMeta, filePath, type PrivateFile, saveFileMeta } from './files.ts'
import { loadIndex } from './index-file.ts'
import { attachToPrivateChat, dropUnsentFile, persistPrivateChat, saveWithUploads } from './private-chats.ts'
import { readResult, saveResult } from './results.ts'
import { loadSecrets, lostKeys, type SecretEntry, secretsPresent, setSecret } from './secrets.ts'
import { openSettings, saveSettings, takeKeysOutOfFile } from './settings.ts'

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

  #method = methodsOf<Store>(this)

  /** Puts the patch over the settings, key by key: a record in it replaces the stored one whole. */
  saveSettings = this.#method(saveSettings)
  /**
   * An empty value removes the slot; what is no text is kept as JSON. A value that the person has not chosen
   * `standsIn`: while the keyring is locked it serves, and gives way to the old one once that can be read.
   */
  setSecret = this.#method(setSecret)
  /** Which slots are set, as the interface may know it. */
  secretsPresent = this.#method(secretsPresent)
  /** Those that are saved but cannot be read here, as the interface may know it. */
  lostKeys = this.#method(lostKeys)

  /** Pinned chats first, then the latest change first. */
  listChats = this.#method(listChats)
  getChat = this.#method(getChat)
  /** Further texts are understood as a language, a tutor or a persona. */
  createChat = this.#method(createChat)
  /** Writes the chat at once, or 1.5 seconds after its first unsaved change. Null when it has been deleted. */
  saveChat = this.#method(saveChat)
  /** For each piece of streamed text: sees to it that the chat is written soon, and costs next to nothing. */
  touchChat = this.#method(touchChat)
  /** Moves the chat to the trash; of a private chat nothing remains. */
  deleteChat = this.#method(deleteChat)
  /** Saves a private chat to the history, with its uploads and long results. */
  persistPrivateChat = this.#method(persistPrivateChat)
  /** For a saved chat that was sent an upload of its private time: saves that as well. */
  saveWithUploads = this.#method(saveWithUploads)
  bulkPatchChats = this.#method(bulkPatchChats)
  /** Takes every chat out of a folder that is being deleted. */
  unfileFolder = this.#method(unfileFolder)
  listBookmarks = this.#method(listBookmarks)
  setMessageBookmark = this.#method(setMessageBookmark)
  addMessageHighlight = this.#method(addMessageHighlight)

  /** Where the bytes of an upload lie. */
  filePath = this.#method(filePath)
  fileMeta = this.#method(fileMeta)
  saveFileMeta = this.#method(saveFileMeta)
  /** Keeps an upload of a private chat, which is never written. */
  addPrivateFile = this.#method(addPrivateFile)
  attachToPrivateChat = this.#method(attachToPrivateChat)
  dropUnsentFile = this.#method(dropUnsentFile)
  /** Keeps a long tool result whole and gives the file name it got, which is new each time. */
  saveResult = this.#method(saveResult)
  /** A long tool result by its file name; private ones too. */
  readResult = this.#method(readResult)

  saveAgent = this.#method(saveAgent)
  /** The newest agents, and every older one that `keep` accepts; old finished ones move to the archive. */
  loadAgents = this.#method(loadAgents)
  clearAgents = this.#method(clearAgents)
  loadSwarm = this.#method(loadSwarm)
  deleteAgent = this.#method(deleteAgent)
  /** Writes all that waits to be written. */
  flushAll = this.#method(flushAll)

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

  /** A key that the program makes for itself at its first use. */
  ownSecret(name: string, make: () => string): string {
    if (!this.getSecret(name)) this.setSecret(name, make(), { standsIn: true })
    return this.getSecret(name)
  }

  chatOwner(id: string): string | undefined {
    return (this.privateChats.get(id) ?? this.index.get(id))?.owner
  }

  /** Is told when a chat is deleted, and when a private one ends or is saved. */
  watchChats(watcher: ChatWatcher): void {
    this.chatWatchers.push(watcher)
  }

  /**
   * Whether what comes out of a chat may only be kept in memory: the chat is private, or was deleted while
   * it still answered.
   */
  leavesNoTrace(chatId: string | null | undefined): boolean {
    return this.privateChats.has(chatId ?? '') || this.deletedChats.has(chatId ?? '')
  }

  getPrivateFile(id: string): PrivateFile | undefined {
    return this.privateFiles.get(id)
  }

  /** Is told of every change that the search index wants to know. */
  setSearchHook(hook: SearchHook): void {
    this.searchHook = hook
  }

  /** The last word of a shut-down: from here on, no chat and no agent is written. */
  close(): void {
    this.flushAll()
    this.closed = true
  }
}
