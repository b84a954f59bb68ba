import { expect, test } from 'vitest'
import { sum } from '../../../common/numbers.ts'
import { divide, type Parts, roomForTools } from '../../../core/context/divide.ts'
import { Window } from '../../../core/models/window.ts'

const nothing: Parts = { prompt: 0, tools: 0, summary: 0, older: 0, last: 0, question: 0, turn: 0 }
const usual = { ...nothing, prompt: 1000, tools: 1500 }

/** Windows of 8,192, 16,384 and 32,768 tokens have room for 6,144, 12,288 and 24,576. */
test.each<[string, number, Partial<Parts>, Partial<Parts> & { isOver?: boolean }]>([
  ['all that fits stays', 8192, { older: 2000, last: 500, question: 100 }, { older: 2000, last: 500 }],
  [
    'older turns go first, many at once',
    8192,
    { older: 3000, last: 1000, question: 100 },
    { older: 1464, last: 1000, isOver: true },
  ],
  [
    'the last turn stays beside a long question',
    16_384,
    { last: 1000, question: 20_000 },
    { last: 1000, question: 5117 },
  ],
  [
    '… and so do a few older words, also behind a summary',
    16_384,
    { summary: 1500, older: 400, last: 1000, question: 20_000 },
    { summary: 1500, older: 400, last: 1000 },
  ],
  [
    '… unless a small window has too little room for both',
    4096,
    { summary: 380, older: 360, last: 300, question: 130 },
    { older: 0, question: 130, isOver: true },
  ],
  [
    'a last turn that is too long takes what a short question leaves',
    16_384,
    { last: 20_000 },
    { last: 6117 },
  ],
  [
    '… until many steps need it',
    16_384,
    { last: 20_000, question: 100, turn: 4000 },
    { last: 2447, turn: 4000 },
  ],
  ['a question that is too long leaves room for steps', 16_384, { question: 20_000 }, { question: 6117 }],
  [
    '… and is not cut again while these are taken',
    16_384,
    { question: 20_000, turn: 3000 },
    { question: 6117, turn: 3000 },
  ],
  [
    'a long turn loses more than it must',
    16_384,
    { question: 100, turn: 20_000 },
    { question: 100, turn: 7266 },
  ],
  [
    'a summary is kept, whatever else there is',
    16_384,
    { summary: 600, older: 9000, last: 4000, question: 4000, turn: 4000 },
    { summary: 600, older: 0, isOver: true },
  ],
  ['a summary that has grown too long is cut', 8192, { summary: 9000 }, { summary: 768 }],
  [
    'many tools give way to what was said',
    32_768,
    { tools: 10_000, last: 6000, question: 8000, turn: 2000 },
    { tools: 6144, last: 6000, question: 8000, turn: 2000 },
  ],
  [
    '… but not to older turns, and not all of them',
    32_768,
    { tools: 10_000, older: 9000, question: 90_000 },
    { tools: 6144, older: 0, isOver: true },
  ],
])('%s', (_, size, needs, expected) => {
  const window = new Window(size)
  const { isOver, ...shares } = divide(window, { ...usual, ...needs })
  const rounded = Object.fromEntries(
    Object.entries(shares).map(([part, tokens]) => [part, Math.floor(tokens)]),
  )
  expect({ ...rounded, isOver }).toMatchObject({ isOver: false, ...expected })
  expect(sum(Object.values(shares))).toBeLessThanOrEqual(window.room)
})

test.each<[string, Partial<Parts>, boolean]>([
  ['before an answer', { older: 4000 }, true],
  ['in the middle of it, once', { older: 4000, turn: 10 }, true],
  ['not a second time', { older: 3000, turn: 10, summary: 100 }, false],
  ['unless something would be lost', { older: 7000, turn: 10, summary: 100 }, true],
  ['not without older turns', { last: 4000 }, false],
  ['not for a few of them', { older: 900, last: 2000 }, false],
])('older turns are summed up from a share of the window on: %s', (_, needs, isOver) => {
  expect(divide(new Window(8192), { ...usual, ...needs }, { threshold: 0.6 }).isOver).toBe(isOver)
})

test.each([
  ['nothing is known of its speed', 16_384, undefined, true, 1500, 5000],
  ['it reads slowly', 16_384, 60, true, 1500, 5000],
  ['it reads well', 32_768, 700, true, 3000, 5000],
  ['it has a graphics card', 65_536, 3000, true, 5000, 5000],
  ['its window is tiny', 4096, 3000, true, 1220, 1365],
  ['it is hosted', 30_000, undefined, false, 10_000, 10_000],
])('definitions take what a server reads soon: %s', (_, size, speed, isLocal, atFirst, later) => {
  const window = Object.assign(new Window(size), { speed })
  expect(roomForTools(window, isLocal)).toMatchObject({ atFirst, later })
})
