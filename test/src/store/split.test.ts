import { expect, test } from 'vitest'
import {
  focusSplitPane,
  normalizeSplit,
  placeChatInSplit,
  putChatInPane,
  removeSplitPane,
  swapSplitPanes,
  withSplitRatio,
} from '../../../src/store/split.ts'

const split = (chatIds: string, ratio: number, focused: number) => ({ chatIds: [...chatIds], ratio, focused })
const AB = split('AB', 0.6, 0)
const BA = split('BA', 0.6, 1)
const EMPTY = split('', 0.5, 0)

test.each([
  [
    'a stored value',
    normalizeSplit({ chatIds: ['A', 'A', '', 7, 'B', 'C'], ratio: 0.9, focused: 'B' }),
    split('AB', 0.7, 1),
  ],
  ['a focus outside', normalizeSplit({ chatIds: ['A'], focused: 5 }), split('A', 0.5, 0)],
  [
    'a broken focus',
    normalizeSplit({ chatIds: ['A', 'B'], focused: 1.7, ratio: '0.6' }),
    split('AB', 0.5, 1),
  ],
  ['a list', normalizeSplit(['A']), EMPTY],
  ['a ratio too small', withSplitRatio(AB, 0.1), split('AB', 0.3, 0)],
  ['a ratio that is none', withSplitRatio(AB, Number.NaN), AB],

  ['place the first', placeChatInSplit(null, 'A'), split('A', 0.5, 0)],
  ['place the second', placeChatInSplit(split('A', 0.6, 0), 'B'), split('AB', 0.6, 1)],
  ['place a known one', placeChatInSplit(AB, 'B'), split('AB', 0.6, 1)],
  ['place a third', placeChatInSplit(AB, 'C'), AB],

  ['put a new one', putChatInPane(AB, 1, 'C'), split('AC', 0.6, 1)],
  ['put one from the other pane', putChatInPane(AB, 1, 'A'), BA],
  ['put one where it is', putChatInPane(BA, 0, 'B'), split('BA', 0.6, 0)],
  ['put without panes', putChatInPane(EMPTY, 0, 'A'), EMPTY],

  ['remove by index', removeSplitPane(split('AB', 0.6, 1), 1), split('A', 0.5, 0)],
  ['remove by chat', removeSplitPane(split('AB', 0.6, 1), 'A'), split('B', 0.5, 0)],
  ['remove a stranger', removeSplitPane(AB, 'C'), AB],
  ['swap', swapSplitPanes(split('AB', 0.6, 1)), BA],
  ['swap one pane', swapSplitPanes(split('A', 0.6, 0)), split('A', 0.6, 0)],
  ['focus by chat', focusSplitPane(AB, 'B'), split('AB', 0.6, 1)],
  ['focus a stranger', focusSplitPane(AB, 2), AB],
])('%s', (_, result, expected) => expect(result).toEqual(expected))
