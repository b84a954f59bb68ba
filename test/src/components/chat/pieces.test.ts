import { expect, test } from 'vitest'
import type { MessagePart } from '../../../../common/chats/messages.ts'
import { markPieces } from '../../../../src/components/chat/mark-pieces.ts'
import { groupParts } from '../../../../src/components/chat/part-groups.ts'

test('steps and thoughts in a row form one group; any other part ends it, an empty entry does not', () => {
  const group = (...types: (MessagePart['type'] | null)[]) =>
    groupParts(types.map((type) => type && ({ type, text: '' } as MessagePart))).map(({ indexes }) => indexes)
  expect(group('text', 'tool', 'reasoning', 'tool', 'text')).toEqual([[0], [1, 2, 3], [4]])
  expect(group('tool', 'text', 'tool')).toEqual([[0], [1], [2]])
  expect(group('tool', null, 'reasoning')).toEqual([[0, 2]])
})

test('each highlight marks one place in every piece that is still plain', () => {
  const mark = (text: string, ...highlights: string[]) =>
    markPieces(
      text,
      highlights.map((text) => ({ text })),
    )
      .map((piece) => (piece.isMarked ? `[${piece.text}]` : piece.text))
      .join('|')
  expect(mark('abab', 'ab', 'b')).toBe('[ab]|a|[b]')
  expect(mark('a cat, a dog', 'a')).toBe('[a]| cat, a dog')
  expect(mark('cat', '', 'dog')).toBe('cat')
})
