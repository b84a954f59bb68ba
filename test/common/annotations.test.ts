import { expect, test } from 'vitest'
import { validateAnnotation, validateAnnotations } from '../../common/annotations.ts'

const line = (x0: unknown, y0: unknown, x1: unknown, y1: unknown) => [
  [x0, y0],
  [x1, y1],
]
const MARK = { type: 'pen', points: line(0.1, 0.1, 0.104, 0.2) }

test.each([
  [
    { type: 'Box', points: line(1.7, 'abc', 0.5, 0.25) },
    { type: 'box', bbox: [0.5, 0, 1, 0.25] },
  ],
  [
    {
      points: [
        { x: 0, y: 1 },
        { 0: 0.5, 1: 0.5 },
      ],
    },
    { points: line(0, 1, 0.5, 0.5) },
  ],
  [
    { page: 2.9, color: '#12345' },
    { page: 2, color: '#12345', author: 'user' },
  ],
  [
    { page: 20_000, color: 'rgb(1,2,3)' },
    { page: 1, color: '#e11d48' },
  ],
  [
    { page: -3, label: ' two\n\u2028lines ', author: '' },
    { page: 1, text: 'two lines', author: '' },
  ],
])('%j is cleaned', (given, cleaned) => {
  expect(validateAnnotation({ ...MARK, ...given })).toMatchObject(cleaned)
})

test.each([
  ['annotations must be an array', MARK],
  ['at most 500 annotations per file', Array(501).fill(MARK)],
  ['annotation must be an object', [MARK, null]],
  ['unknown annotation type: circle', [{ ...MARK, type: 'Circle' }]],
  ['points must be 2+ normalized [x,y] 0-1 pairs', [{ ...MARK, points: [[0, 0]] }]],
  ['points must be 2+ normalized [x,y] 0-1 pairs', [{ ...MARK, points: [[0, 0], null] }]],
  ['box needs a minimum 0.5% width/height', [{ ...MARK, type: 'box' }]],
])('refused: %s', (message, list) => {
  expect(() => validateAnnotations(list)).toThrow(message)
})
