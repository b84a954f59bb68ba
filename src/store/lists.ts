import { type Chat, type ChatMeta, saidAt } from '../../common/chats/chats.ts'
import type { ChatMessage, MessagePart } from '../../common/chats/messages.ts'
import { isRecord } from '../../common/records.ts'

/** Changes to lists and chats. Only the records on the changed path are new; all others stay the same ones. */

/** Merges the item into the one with the same id, where it stands; a new one goes first. */
export function upsertById<T extends { id: unknown }>(list: T[], item: T): T[] {
  const at = list.findIndex(({ id }) => id === item.id)
  return at < 0 ? [item, ...list] : list.with(at, { ...list[at], ...item })
}

/** Pinned chats first, then the latest. */
export const sortChats = (chats: ChatMeta[]) =>
  chats.toSorted((a, b) => Number(b.pinned) - Number(a.pinned) || saidAt(b) - saidAt(a))

/** Merges summaries into the sorted list. */
export function withSummaries(chats: ChatMeta[], metas: ChatMeta[]): ChatMeta[] {
  const fresh = new Map(metas.map((meta) => [meta.id, meta]))
  const known = chats.map((chat) => {
    const meta = fresh.get(chat.id)
    fresh.delete(chat.id)
    return meta ? keepSame(chat, { ...chat, ...meta }) : chat
  })
  const sorted = sortChats([...fresh.values(), ...known])
  const isSame = sorted.length === chats.length && sorted.every((chat, index) => chat === chats[index])
  return isSame ? chats : sorted
}

/** A chat with what its summary says; equal ones stay the same record. */
export function withMeta(chat: Chat, meta: ChatMeta): Chat {
  const { id, title, pinned, model, language, projectId, tutorId, folderId, tags, archived, archivedAt } =
    meta
  if (id !== chat.id) return chat
  const said = { title, pinned, model, language, projectId, tutorId, folderId, tags, archived, archivedAt }
  return keepSame(chat, { ...chat, ...said })
}

export function patchMessage(chat: Chat, msgId: string, change: (message: ChatMessage) => ChatMessage): Chat {
  // The streaming message is nearly always the last one.
  const at = chat.messages.findLastIndex(({ id }) => id === msgId)
  if (at < 0) return chat
  const message = change(chat.messages[at])
  return message === chat.messages[at] ? chat : { ...chat, messages: chat.messages.with(at, message) }
}

/** Sets a field of a message, or takes it away when there is no value. */
export const withField = (
  chat: Chat,
  msgId: string,
  field: 'feedback' | 'bookmark' | 'retry',
  value: unknown,
): Chat =>
  patchMessage(chat, msgId, (message) => {
    const { [field]: _, ...others } = message as Record<string, unknown>
    return (value ? { ...others, [field]: value } : others) as unknown as ChatMessage
  })

const emptyPart = (): MessagePart => ({ type: 'text', text: '' })

/** Works on answers and on agents' transcripts; missing parts before the changed one become empty texts. */
export function patchPart<T extends { parts?: MessagePart[] }>(
  message: T,
  index: number,
  change: (part: MessagePart) => MessagePart,
): T {
  const parts = [...(message.parts ?? [])]
  while (parts.length <= index) parts.push(emptyPart())
  const part = change(parts[index])
  if (part === message.parts?.[index]) return message
  parts[index] = part
  return { ...message, parts }
}

/** A part with a streamed piece that stands at `at`. What it has already is skipped; a gap calls `missed`. */
export function continued(part: MessagePart, text: string, at: number, missed: () => void): MessagePart {
  const before = 'text' in part ? part.text : ''
  if (at > before.length) queueMicrotask(missed)
  if (at > before.length || at + text.length <= before.length) return part
  return { ...part, text: before + text.slice(before.length - at) } as MessagePart
}

/**
 * A newly loaded value in which everything that did not change is still the old record, so that only what
 * changed is drawn again.
 */
export function keepSame<T>(old: unknown, fresh: T): T {
  if (Object.is(old, fresh)) return fresh
  if (Array.isArray(old) && Array.isArray(fresh)) {
    const byId = new Map(old.filter(hasId).map((item) => [item.id, item]))
    const items = fresh.map((item, index) => keepSame(hasId(item) ? byId.get(item.id) : old[index], item))
    const isSame = items.length === old.length && items.every((item, index) => item === old[index])
    return (isSame ? old : items) as T
  }
  if (!isRecord(old) || !isRecord(fresh)) return fresh
  const keys = Object.keys(fresh)
  const record = Object.fromEntries(keys.map((key) => [key, keepSame(old[key], fresh[key])]))
  const isSame = keys.length === Object.keys(old).length && keys.every((key) => record[key] === old[key])
  return (isSame ? old : record) as T
}

const hasId = (item: unknown): item is { id: unknown } => isRecord(item) && item.id !== undefined
