import { expect, test } from 'vitest'
import { assign, usablePrompts } from '../../../core/fan-out/assignments.ts'
import { type Ballot, tally } from '../../../core/fan-out/council.ts'

const BRANCH = { name: 'Green', goal: 'Find green teas' }
const prompts = (...texts: string[]) => texts.map((prompt) => ({ focus: '', prompt }))

test.each<[string, string[], number, string[]]>([
  ['more than needed are spread evenly', ['a', 'b', 'c', 'd', 'e', 'f'], 4, ['a', 'b', 'd', 'e']],
  ['fewer are used again', ['a', 'b'], 5, ['a', 'b', 'a again', 'b again', 'a again']],
  ['case and punctuation make no other prompt', ['Tea, hot', 'tea: HOT'], 2, ['Tea, hot', 'Tea, hot again']],
  ['other scripts do', ['绿茶', '红茶', 'Чай'], 3, ['绿茶', '红茶', 'Чай']],
  ['without any, the branch is its own', [], 2, ['Find green teas', 'Find green teas again']],
])('assignments: %s', (_, texts, count, expected) => {
  const picked = assign(prompts(...texts), BRANCH, count)
  expect(picked.map(({ prompt, again }) => (again ? `${prompt} again` : prompt))).toEqual(expected)
})

test('a prompt of a few words is none', () => {
  const long = 'Find the prices\n of green tea in three shops'
  expect(usablePrompts([{ prompt: 'Find tea' }, { prompt: long }])).toEqual(prompts(long.replace('\n', '')))
})

const ITEMS = [2, 5, 'high', 5, 1, 1].map((confidence, id) => ({
  title: 'ABCDEF'[id],
  confidence,
  sourceUrl: id === 2 ? 'file:///c' : `https://${id}.test`,
}))

test.each<[string, Ballot[], string[]]>([
  [
    'votes before scores, and equals by their first vote',
    [
      [
        { id: 3, score: 9 },
        { id: 0, score: 1 },
        { id: 1, score: 9 },
      ],
      undefined,
      [{ id: '0', score: 1 }],
    ],
    ['A 2 2', 'D 1 9', 'B 1 9'],
  ],
  [
    'scores are held to their range',
    [[0, 14, -3].map((score, id) => ({ id, score }))],
    ['B 1 10', 'A 1 5', 'C 1 1'],
  ],
  ['a member votes once for an item', [[{ id: 0 }, { id: 0 }]], ['A 1 5']],
  [
    'without a valid pick, confidence decides',
    [[2.5, -1, 'one', 6, null, ''].map((id) => ({ id })), [null, 'A']],
    ['B 0 5', 'D 0 5', 'A 0 2'],
  ],
])('the council: %s', (_, ballots, expected) => {
  expect(tally(ITEMS, ballots, 3).map(({ title, votes, score }) => `${title} ${votes} ${score}`)).toEqual(
    expected,
  )
})

test('duplicates are not picked, and lend their addresses', () => {
  const ballots = [
    [{ id: 0, why: 'Well\nsourced', duplicates: [0, 2, 1, 99, 'x'] }, { id: 1 }],
    [{ id: 0, why: 'Useful', duplicates: 'all' }],
    [{ id: 0, duplicates: [3, 4, 5] }],
  ]
  expect(tally(ITEMS, ballots, 3)).toEqual([
    {
      ...{ ...ITEMS[0], rank: 1, votes: 3, score: 15 },
      council: ['Evidence: Well sourced', 'Usefulness: Useful'],
      extraSources: ['https://1.test', 'https://3.test', 'https://4.test'],
    },
  ])
})
