import type { ChatMeta } from '../../../common/chats.ts'
import { type ChatFilter, type Folder, matchChatFilter } from './filter.ts'

/** Which chats the list shows, and how they are grouped. */

export type ArchiveFilter = 'all' | 'active' | 'archived'

export interface Choice {
  filter: ChatFilter
  /** Every one of them must be on the chat. */
  tags: string[]
  archive: ArchiveFilter
}

export function chosenChats(chats: ChatMeta[], choice: Choice, folders?: Folder[]): ChatMeta[] {
  const { filter, tags, archive } = choice
  // Who asks for archived chats in words gets them without pressing the button, too.
  const leavesOutArchived = archive === 'active' && !filter.archivedOnly
  return chats.filter(
    (chat) =>
      !(leavesOutArchived && chat.archived) &&
      !(archive === 'archived' && !chat.archived) &&
      tags.every((tag) => chat.tags.includes(tag)) &&
      matchChatFilter(chat, filter, folders),
  )
}

/** The latest archived ones first. */
export const byArchiving = (chats: ChatMeta[]) =>
  chats.toSorted((a, b) => (b.archivedAt || b.updatedAt) - (a.archivedAt || a.updatedAt))

const DAY = 24 * 60 * 60 * 1000

/** From this many days back on. */
const GROUPS = [
  [31, 'Older'],
  [7, 'This month'],
  [2, 'This week'],
  [1, 'Yesterday'],
] as const

/** Counts whole days of the calendar, which may have 23 or 25 hours. */
const dayNumber = (time: number) => {
  const date = new Date(time)
  return Date.UTC(date.getFullYear(), date.getMonth(), date.getDate()) / DAY
}

export function chatDateGroup(time: number, now = Date.now()): string {
  const days = dayNumber(now) - dayNumber(time)
  return GROUPS.find(([least]) => days >= least)?.[1] ?? 'Today'
}

export const byDate = (chats: ChatMeta[], now?: number) =>
  Map.groupBy(chats, ({ updatedAt }) => chatDateGroup(updatedAt, now))

/** How many chats bear each tag, the most used first. */
export function tagCounts(chats: Pick<ChatMeta, 'tags'>[]): [tag: string, count: number][] {
  const counts = new Map<string, number>()
  for (const { tags } of chats) for (const tag of tags) counts.set(tag, (counts.get(tag) ?? 0) + 1)
  return [...counts].sort(([a, m], [b, n]) => n - m || a.localeCompare(b))
}

export interface TreeRow {
  chat: ChatMeta
  depth: number
}

/** Puts branches under their parents, as far as these are in the same list. */
export function branchRows(chats: ChatMeta[]): TreeRow[] {
  const listed = new Set(chats.map(({ id }) => id))
  const hasParent = ({ parentChatId }: ChatMeta) => !!parentChatId && listed.has(parentChatId)
  const branches = Map.groupBy(chats.filter(hasParent), ({ parentChatId }) => parentChatId)
  if (!branches.size) return chats.map((chat) => ({ chat, depth: 0 }))
  const withBranches = (chat: ChatMeta, depth: number): TreeRow[] => [
    { chat, depth },
    ...(branches.get(chat.id) ?? []).flatMap((branch) => withBranches(branch, depth + 1)),
  ]
  return chats.filter((chat) => !hasParent(chat)).flatMap((chat) => withBranches(chat, 0))
}
