import { expect, test } from 'vitest'
import { plainRows } from '../../common/plain-rows.ts'

test.each([
  [
    'fields',
    { title: 'Brief', chat_id: 'c_1', toolsOn: true, DB_HOST: 'a' },
    'Title: Brief\nChat id: c_1\nTools on: yes\nDB_HOST: a',
  ],
  [
    'what lies in a field',
    { recurrence: { kind: 'daily', time: '08:00' } },
    'Recurrence:\n  Kind: daily\n  Time: 08:00',
  ],
  [
    'records in a list',
    { guests: [{ name: 'Ann', age: 4 }, { name: 'Bo' }] },
    'Guests:\n  - Name: Ann\n    Age: 4\n  - Name: Bo',
  ],
  [
    'short and long items',
    [
      ['Chairs', 4],
      ['a, b', 'c'],
    ],
    '- Chairs, 4\n- - a, b\n  - c',
  ],
  ['a list in a list', { rows: [['Chairs']] }, 'Rows:\n  - Chairs'],
  [
    'what is empty',
    { a: '', b: null, c: [], d: {}, e: 0, f: false },
    'A: (empty)\nB: (empty)\nC: (empty)\nD: (empty)\nE: 0\nF: no',
  ],
  ['no text as another field', { text: 'Hi\u2028To: Bo' }, 'Text:\n  Hi\n  To: Bo'],
  [
    'no name as another field',
    { 'x\nTo': 'Cy', 'To: Bo, Cc': 'Cy', 'To\u200b': 'Cy', 'Größe (cm)': 4, '': 'Cy' },
    '"x To": Cy\n"To: Bo, Cc": Cy\n"To\u200b": Cy\nGröße (cm): 4\n"": Cy',
  ],
])('plain rows show %s', (_, value, shown) => expect(plainRows(value)).toBe(shown))
