import type { Chat } from '../../common/chats/chats.ts'
import { normalizeTags } from '../../common/chats/tags.ts'
import { uid } from '../../common/ids.ts'
import type { ModelRef } from '../../common/models/models.ts'
import { isRecord } from '../../common/records.ts'
import { textOf } from '../../common/text.ts'
import type { Store } from './store.ts'

interface ChatOptions {
  language?: string | null
  tutorId?: string | null
  personaId?: string | null
  folderId?: string | null
  tags?: unknown
  archived?: boolean
  private?: boolean
}

/** What every private chat is called. */
export const PRIVATE_CHAT = 'Private chat'

/** Given form: callers of every age pass options, or bare texts whose meaning has to be guessed. */
type ChatOption = ChatOptions | string | null | undefined

const LANGUAGES = new Set(
  (
    'auto en fr de es it pt ru zh ja ko ar hi nl sv da no fi pl tr uk cs el he id ms th vi bn ta te mr pa ur fa ' +
    'english spanish french german italian portuguese russian chinese japanese korean arabic hindi dutch ' +
    'swedish danish norwegian finnish polish turkish ukrainian'
  ).split(' '),
)

function isLanguage(text: string) {
  const lower = text.toLowerCase()
  return LANGUAGES.has(lower) || LANGUAGES.has(lower.split('-')[0]) || /^[a-z]{2,3}(-[a-z]{2})?$/.test(lower)
}

const says = (text: string, word: string) => text.toLowerCase().includes(word)

function readOptions(rest: ChatOption[]): ChatOptions {
  const [first, second, third] = rest.map(textOf)
  const named: ChatOptions = {}
  if (second) named[says(second, 'persona') && !says(second, 'tutor') ? 'personaId' : 'tutorId'] = second
  if (third) named[says(third, 'tutor') && !says(third, 'persona') ? 'tutorId' : 'personaId'] = third

  const options: ChatOptions = Object.assign({}, ...rest.filter(isRecord), named)
  if (!first) return options
  if (isLanguage(first)) options.language = first
  else if (named.tutorId) options.personaId ||= first
  else if (named.personaId) options.tutorId ||= first
  else {
    if (says(first, 'persona') || !says(first, 'tutor')) options.personaId = first
    if (!says(first, 'persona')) options.tutorId = first
  }
  return options
}

/** A chat without messages that nobody has saved. */
export function emptyChat(model: ModelRef): Chat {
  const now = Date.now()
  return {
    id: uid('c_'),
    title: 'New chat',
    createdAt: now,
    updatedAt: now,
    pinned: false,
    model,
    projectId: null,
    tutorId: null,
    personaId: null,
    language: null,
    folderId: null,
    tags: [],
    archived: false,
    archivedAt: null,
    messages: [],
  }
}

export function createChat(
  store: Store,
  model: ModelRef,
  owner?: string | null,
  projectId?: string | null,
  ...rest: ChatOption[]
): Chat {
  const options = readOptions(rest)
  const isPrivate = options.private === true
  const empty = emptyChat(model)
  const chat: Chat = {
    ...empty,
    projectId: (!isPrivate && projectId) || null,
    tutorId: options.tutorId || null,
    personaId: options.personaId || null,
    language: options.language || null,
    folderId: options.folderId || null,
    tags: normalizeTags(options.tags),
    archived: Boolean(options.archived),
    archivedAt: options.archived ? empty.createdAt : null,
    ...(owner && { owner }),
    ...(isPrivate && { private: true, title: PRIVATE_CHAT }),
  }
  try {
    store.saveChat(chat, true)
  } catch (error) {
    // A full disk would leave an empty chat in the list for each try.
    store.deleteChat(chat.id)
    throw error
  }
  return chat
}
