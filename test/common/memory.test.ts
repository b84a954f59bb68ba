import { expect, test } from 'vitest'
import { normalizeEntry } from '../../common/memory.ts'

test('memories of every age take the same form', () => {
  expect(normalizeEntry({ fact: ' Likes tea ', projectId: 'p_1', status: 'odd', extra: 1 }, 50)).toEqual({
    id: expect.stringMatching(/^m_/),
    text: 'Likes tea',
    createdAt: 50,
    updatedAt: 50,
    scope: 'global',
    projectId: null,
    status: 'active',
    proposedBy: 'user',
    sourceChatId: null,
    sourceChatTitle: '',
    pinned: false,
    lastUsedAt: null,
    useCount: 0,
    owner: null,
  })
  const whole = normalizeEntry({
    id: 7,
    text: 'x',
    scope: 'project',
    projectId: 'p_1',
    createdAt: '9',
    useCount: '2',
  })
  expect(whole).toMatchObject({ id: '7', projectId: 'p_1', createdAt: 9, updatedAt: 9, useCount: 2 })
  expect(normalizeEntry(whole)).toEqual(whole)
  for (const nothing of [null, 'text', [], { text: '  ' }]) expect(normalizeEntry(nothing)).toBeNull()
})
