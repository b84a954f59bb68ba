import { expect, test } from 'vitest'
import type { ChatMeta } from '../../../common/chats/chats.ts'
import { keepSame, patchPart, sortChats, upsertById, withSummaries } from '../../../src/store/lists.ts'

const chat = (id: string, updatedAt: number, pinned = false) => ({ id, updatedAt, pinned }) as ChatMeta

test('a part past the end is reached over empty texts', () => {
  const first = { type: 'text' as const, text: 'One' }
  const { parts } = patchPart({ parts: [first] }, 3, (part) => ({ ...part, text: 'Four' }) as typeof first)
  expect(parts.map((part) => 'text' in part && part.text)).toEqual(['One', '', '', 'Four'])
  expect(parts[0]).toBe(first)
})

test('the chat list stays sorted, and shared where nothing changed', () => {
  const list = sortChats([chat('old', 1), chat('new', 3), chat('pinned', 2, true)])
  expect(list.map(({ id }) => id)).toEqual(['pinned', 'new', 'old'])
  expect(withSummaries(list, [chat('old', 1)])).toBe(list)
  const changed = withSummaries(list, [chat('old', 9), chat('fresh', 5)])
  expect(changed.map(({ id }) => id)).toEqual(['pinned', 'old', 'fresh', 'new'])
  expect(changed[3]).toBe(list[1])
  expect(upsertById([{ id: 1, a: 1, b: 1 }], { id: 1, a: 2 } as never)).toEqual([{ id: 1, a: 2, b: 1 }])
})

test('a value read again keeps every record that is the same', () => {
  const old = {
    list: [
      { id: 'a', deep: { x: 1 } },
      { id: 'b', deep: { x: 2 } },
    ],
    gone: 1,
    same: [1, [2]],
  }
  const fresh = keepSame(old, {
    list: [
      { id: 'b', deep: { x: 2 } },
      { id: 'a', deep: { x: 3 } },
    ],
    same: [1, [2]],
  })
  expect(fresh).toEqual({
    list: [
      { id: 'b', deep: { x: 2 } },
      { id: 'a', deep: { x: 3 } },
    ],
    same: [1, [2]],
  })
  expect(fresh.list[0]).toBe(old.list[1])
  expect(fresh.same).toBe(old.same)
  expect(keepSame(old, structuredClone(old))).toBe(old)
})
