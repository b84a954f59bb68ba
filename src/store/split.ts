import { clamp } from '../../common/numbers.ts'
import { isRecord } from '../../common/records.ts'
import type { SplitView } from '../../common/settings.ts'

/**
 * One or two chats side by side. Every operation takes any stored value and gives a valid record; what makes
 * no sense leaves the record as it is.
 */
const MAX_PANES = 2
const MIN_RATIO = 0.3
const MAX_RATIO = 0.7
const DEFAULT_RATIO = 0.5

export const EMPTY_SPLIT: SplitView = { chatIds: [], ratio: DEFAULT_RATIO, focused: 0 }

/** A pane by its index or by its chat. */
export type Pane = number | string

const isId = (value: unknown): value is string => typeof value === 'string' && value !== ''

export const clampSplitRatio = (ratio: unknown) =>
  Number.isFinite(ratio) ? clamp(ratio as number, MIN_RATIO, MAX_RATIO) : DEFAULT_RATIO

export function normalizeSplit(value: unknown): SplitView {
  if (!isRecord(value)) return EMPTY_SPLIT
  const given = Array.isArray(value.chatIds) ? value.chatIds : []
  const chatIds = [...new Set(given.filter(isId))].slice(0, MAX_PANES)
  return { chatIds, ratio: clampSplitRatio(value.ratio), focused: focusedPane(value.focused, chatIds) }
}

function focusedPane(value: unknown, chatIds: string[]): number {
  if (typeof value === 'string') return Math.max(0, chatIds.indexOf(value))
  if (!Number.isFinite(value)) return 0
  return Math.max(0, Math.min(chatIds.length - 1, Math.floor(value as number)))
}

const splitIndexOf = (split: unknown, id: string) => normalizeSplit(split).chatIds.indexOf(id)
export const splitHasChat = (split: unknown, id: string) => splitIndexOf(split, id) >= 0

/** The pane's index; -1 when there is none. */
function paneIndex({ chatIds }: SplitView, pane: Pane): number {
  if (typeof pane === 'string') return chatIds.indexOf(pane)
  return Number.isInteger(pane) && pane >= 0 && pane < chatIds.length ? pane : -1
}

/** Focuses the chat where it is, or adds it as a pane while there is room. */
export function placeChatInSplit(value: unknown, id: string): SplitView {
  const split = normalizeSplit(value)
  const { chatIds, ratio } = split
  if (!isId(id)) return split
  if (chatIds.includes(id)) return { ...split, focused: chatIds.indexOf(id) }
  if (chatIds.length === MAX_PANES) return split
  return { chatIds: [...chatIds, id], ratio, focused: chatIds.length }
}

/** Puts the chat into a pane and focuses it; a chat from the other pane changes places. */
export function putChatInPane(value: unknown, index: number, id: string): SplitView {
  const split = normalizeSplit(value)
  if (!isId(id) || paneIndex(split, index) < 0) return split
  const { chatIds } = split
  const isInOther = chatIds.includes(id) && chatIds[index] !== id
  return { ...split, chatIds: isInOther ? chatIds.toReversed() : chatIds.with(index, id), focused: index }
}

export function removeSplitPane(value: unknown, pane: Pane): SplitView {
  const split = normalizeSplit(value)
  const index = paneIndex(split, pane)
  if (index < 0) return split
  const chatIds = split.chatIds.toSpliced(index, 1)
  return { chatIds, ratio: DEFAULT_RATIO, focused: focusedPane(split.chatIds[split.focused], chatIds) }
}

/** The two chats change places; the focus stays on its side. */
export function swapSplitPanes(value: unknown): SplitView {
  const split = normalizeSplit(value)
  return split.chatIds.length < MAX_PANES ? split : { ...split, chatIds: split.chatIds.toReversed() }
}

export function withSplitRatio(value: unknown, ratio: unknown): SplitView {
  const split = normalizeSplit(value)
  return Number.isFinite(ratio) ? { ...split, ratio: clampSplitRatio(ratio) } : split
}

export function focusSplitPane(value: unknown, pane: Pane): SplitView {
  const split = normalizeSplit(value)
  const index = paneIndex(split, pane)
  return index < 0 ? split : { ...split, focused: index }
}

/** Whether two valid records are the same. */
export const sameSplit = (a: SplitView, b: SplitView) =>
  a.ratio === b.ratio && a.focused === b.focused && a.chatIds.join() === b.chatIds.join()
