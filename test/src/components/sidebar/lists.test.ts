import { expect, test } from 'vitest'
import type { ChatMeta } from '../../../../common/chats/chats.ts'
import { matchChatFilter, parseChatFilter } from '../../../../src/components/sidebar/filter.ts'
import {
  type ArchiveFilter,
  byDate,
  chatBranchTree,
  chosenChats,
  rowGrouper,
  tagCounts,
} from '../../../../src/components/sidebar/lists.ts'

const chat = (id: string, more: Partial<ChatMeta> = {}) =>
  ({ id, title: '', preview: '', tags: [], archived: false, folderId: null, ...more }) as ChatMeta

const FOLDERS = [
  { id: 'f1', name: 'My stuff', parentId: null },
  { id: 'f2', name: 'Letters', parentId: 'f1' },
  { id: 'f3', name: 'Round', parentId: 'f4' },
  { id: 'f4', name: 'About', parentId: 'f3' },
]

test('the search box understands words, tags, folders and states', () => {
  const report = chat('a', { title: 'Q3 Report', preview: 'the plan', tags: ['big-project'], folderId: 'f2' })
  const old = chat('b', { archived: true, folderId: 'f3' })
  const cases: [string, found: string][] = [
    ['', 'ab'],
    ['  plan   Q3 ', 'a'],
    ['rep', 'a'],
    ['tag:Big_Project tag:', 'a'],
    ['tag:none', 'b'],
    ['tag:none tag:work', ''],
    ['IS:Archived', 'b'],
    ['is:archived is:active', ''],
    ['folder:my-stuff', 'a'],
    ['folder:round', 'b'],
    ['folder:f1', ''],
    ['folder:f1 folder:', 'ab'],
    ['is:late', ''],
  ]
  for (const [text, found] of cases) {
    const matching = [report, old].filter((chat) => matchChatFilter(chat, parseChatFilter(text), FOLDERS))
    expect(matching.map(({ id }) => id).join(''), text).toBe(found)
  }
})

test('asking for archived chats in words is enough', () => {
  const chats = [chat('a'), chat('b', { archived: true })]
  const listed = (archive: ArchiveFilter, text: string) =>
    chosenChats(chats, { filter: parseChatFilter(text), tags: [], archive }).map(({ id }) => id)
  expect(listed('active', '')).toEqual(['a'])
  expect(listed('active', 'is:archived')).toEqual(['b'])
  expect(listed('archived', 'is:active')).toEqual([])
})

test('dates are grouped by whole days, also when the clock changes', () => {
  process.env.TZ = 'Europe/Berlin'
  const at = (text: string) => new Date(text).getTime()
  const cases: [now: string, then: string, group: string][] = [
    // The night of 29 March 2026 has one hour less.
    ['2026-03-30T00:10', '2026-03-29T23:59', 'Yesterday'],
    ['2026-03-30T00:10', '2026-03-28T23:59', 'This week'],
    ['2026-10-26T23:50', '2026-10-25T00:01', 'Yesterday'],
    ['2026-05-31T12:00', '2026-06-01T12:00', 'Today'],
    ['2026-05-31T12:00', '2026-05-25T00:00', 'This week'],
    ['2026-05-31T12:00', '2026-05-24T23:59', 'This month'],
    ['2026-05-31T12:00', '2026-05-01T00:00', 'This month'],
    ['2026-05-31T12:00', '2026-04-30T23:59', 'Older'],
  ]
  for (const [now, then, group] of cases)
    expect([...byDate([chat('a', { updatedAt: at(then) })], at(now)).keys()], then).toEqual([group])
})

test('branches stand below their parents, as far as these are listed', () => {
  const chats = [
    chat('late', { parentChatId: 'root' }),
    chat('other', { parentChatId: 'gone' }),
    chat('root'),
    chat('leaf', { parentChatId: 'late' }),
  ]
  expect(chatBranchTree(chats).map(({ chat, depth }) => `${chat.id} ${depth}`)).toEqual([
    'other 0',
    'root 0',
    'late 1',
    'leaf 2',
  ])
  expect(tagCounts([chat('a', { tags: ['b', 'c'] }), chat('b', { tags: ['c', 'a'] })])).toEqual([
    ['c', 2],
    ['a', 1],
    ['b', 1],
  ])
})

test('a change in a long list draws only the rows around it again', () => {
  const chats = Array.from({ length: 200 }, (_, n) =>
    chat(`c${n}`, { parentChatId: n === 190 ? 'c3' : null }),
  )
  const group = rowGrouper()
  const changed = (next: ChatMeta[]) => {
    const before = group(chatBranchTree(chats, chats))
    return group(chatBranchTree(next, next)).flatMap((rows, index) => (rows === before[index] ? [] : [index]))
  }
  expect(changed([...chats])).toEqual([])
  expect(changed(chats.with(120, chat('c120', { title: 'New' })))).toEqual([2])
  // The row of a branch names its parent, which may have moved into another list.
  const [branch, parent] = [chats[190]!, chat('c3', { title: 'New' })]
  expect(chatBranchTree([branch], [parent, branch])[0]!.parentTitle).toBe('New')
})
