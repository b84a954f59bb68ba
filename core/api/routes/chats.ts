import type { App } from '../../../common/app.ts'
import type { Chat, ChatMeta } from '../../../common/chats/chats.ts'
import { normalizeTags } from '../../../common/chats/tags.ts'
import { found, notFound, StatusError } from '../../../common/errors.ts'
import { normalizeReplyLanguage } from '../../../common/languages.ts'
import { MODEL_REF } from '../../../common/models/shapes.ts'
import { ownerOf } from '../../../common/owners.ts'
import { is, type RecordOf } from '../../../common/shape.ts'
import type { WebUser } from '../../../common/state.ts'
import { suggestTags } from '../../chats/suggest-tags.ts'
import { searchChats } from '../../search/chat-search.ts'
import { chatMeta } from '../../store/chat-record.ts'
import type { Routes } from '../route.ts'

const TAGS = is.either(is.plain, is.list(is.plain))
const PLACE = { projectId: is.plain, tutorId: is.plain, folderId: is.plain, language: is.plain, tags: TAGS }

const NEW_CHAT = { ...PLACE, private: is.anything, personaId: is.plain, model: is.orNull(MODEL_REF) }
const CHANGE = {
  ...PLACE,
  title: is.text,
  pinned: is.flag,
  model: MODEL_REF,
  archived: is.anything,
  libraryIds: is.orNull(is.list(is.text)),
}
const CHANGE_OF_MANY = { ids: is.anything, action: is.anything, value: TAGS }

export function registerChatRoutes({ open }: Routes, app: App): void {
  const { store, events, chats } = app

  open('POST', '/api/chats', NEW_CHAT, ({ body, who }) => createChat(app, body, who))

  open('POST', '/api/chats/:id/save', async ({ params }) => {
    const chat = await chats.savePrivate(params.id)
    events.emit('chat.meta', chatMeta(chat))
    emitPrivate(app, chat, false)
    return chat
  })

  open('GET', '/api/chats/search', async ({ query, owner }) => ({
    chats: await searchChats(store, query.get('q') ?? '', { owner }),
  }))

  open('GET', '/api/chats/:id', ({ params }) => {
    // Text that is still being gathered stands in the chat already; it must not arrive after this reply.
    events.flush()
    return findChat(app, params.id)
  })

  open('PATCH', '/api/chats/:id', CHANGE, ({ params, body, who }) =>
    changeChat(app, findChat(app, params.id), body, who),
  )

  open('DELETE', '/api/chats/:id', ({ params }) => {
    const owner = store.chatOwner(params.id)
    chats.stop(params.id)
    store.deleteChat(params.id)
    events.emit('chat.deleted', { chatId: params.id, ...(owner && { owner }) })
    return { ok: true }
  })

  open('POST', '/api/chats/bulk', CHANGE_OF_MANY, ({ body, who }) => changeMany(app, body, who))

  open('POST', '/api/chats/:id/suggest-tags', async ({ params }) => ({
    tags: await suggestTags(app, findChat(app, params.id)),
  }))
}

export function findChat(app: App, id: string): Chat {
  return found(app.store.getChat(id))
}

function emitPrivate(app: App, { id, owner }: Chat, isPrivate: boolean): void {
  const change = { chatId: id, private: isPrivate, ...(owner && { owner }) }
  app.events.emit('chat.private', change)
}

/** What a chat can belong to, and the manager that knows who may see it. */
const BELONGS_TO = { projectId: 'projects', tutorId: 'tutor', folderId: 'folders' } as const

function assertVisible(app: App, key: keyof typeof BELONGS_TO, id: string, who?: WebUser): void {
  app[BELONGS_TO[key]].assertVisible(id, who)
}

function assertPersona(app: App, id: string, who?: WebUser): void {
  const scope = { owner: ownerOf(who), org: app.tenant?.id }
  if (app.gallery.get(id, scope)?.kind !== 'persona') throw notFound()
}

/** A chat's own reply language; null follows the settings. */
function readLanguage(value: unknown): string | null {
  if (!value || value === 'auto') return null
  const language = normalizeReplyLanguage(value)
  if (!language) throw new StatusError(400, 'Unsupported language.')
  return language
}

/** An empty id means none. */
const idOf = (value: unknown) => (value ? String(value) : null)

function createChat(app: App, body: RecordOf<typeof NEW_CHAT>, who?: WebUser): Chat {
  const isPrivate = body.private === true
  const { tags, model } = body
  const projectId = isPrivate ? null : idOf(body.projectId)
  const [personaId, tutorId, folderId] = [body.personaId, body.tutorId, body.folderId].map(idOf)
  if (projectId) assertVisible(app, 'projectId', projectId, who)
  if (personaId) assertPersona(app, personaId, who)
  if (tutorId) assertVisible(app, 'tutorId', tutorId, who)
  if (folderId) assertVisible(app, 'folderId', folderId, who)
  const language = readLanguage(body.language)
  const options = { folderId, tags, language, tutorId, personaId, private: isPrivate }
  const chat = app.store.createChat(model || app.store.settings.chatModel, who?.user, projectId, options)
  if (isPrivate) emitPrivate(app, chat, true)
  else app.events.emit('chat.meta', chatMeta(chat))
  return chat
}

/** Checks every key first, so that a refused change leaves the chat as it was. */
function changeChat(app: App, chat: Chat, body: RecordOf<typeof CHANGE>, who?: WebUser): ChatMeta | null {
  const change: Partial<Chat> = {}
  for (const key of ['title', 'pinned', 'model'] as const)
    if (key in body) Object.assign(change, { [key]: body[key] })
  if ('title' in body) change.titled = true
  if ('language' in body) change.language = readLanguage(body.language)
  for (const key of ['projectId', 'tutorId', 'folderId'] as const) {
    if (!(key in body)) continue
    change[key] = idOf(body[key])
    if (change[key]) assertVisible(app, key, change[key], who)
  }
  if ('tags' in body) change.tags = normalizeTags(body.tags)
  if ('archived' in body) {
    change.archived = Boolean(body.archived)
    change.archivedAt = change.archived ? Date.now() : null
  }
  if ('libraryIds' in body) change.libraryIds = readLibraries(app, body.libraryIds ?? [], who)

  const meta = app.store.saveChat(Object.assign(chat, change), true)
  // The lists never hear of a private chat.
  if (!chat.private) app.events.emit('chat.meta', meta)
  return meta
}

/** No library chosen means all that are switched on. */
function readLibraries(app: App, ids: string[], who?: WebUser): string[] {
  if (!ids.every((id) => app.knowledge.get(id, who))) throw notFound()
  return ids
}

async function changeMany(app: App, { ids, action, value }: RecordOf<typeof CHANGE_OF_MANY>, who?: WebUser) {
  const given = Array.isArray(ids) ? ids.filter((id) => typeof id === 'string') : []
  if (!given.length) throw new StatusError(400, 'ids are required')
  if (action === 'move' && value) assertVisible(app, 'folderId', String(value), who)
  if (action === 'tag' && !normalizeTags(value).length) throw new StatusError(400, 'tags are required')

  if (action === 'delete') for (const id of given) app.chats.stop(id)
  const { metas, deleted } = await app.store.bulkPatchChats(given, action, value)
  const owner = who?.user ?? metas[0]?.owner
  app.events.emit('chats.bulk', { metas, deleted, ...(owner && { owner }) })
  return { metas, deleted }
}
