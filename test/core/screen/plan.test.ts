import { expect, test } from 'vitest'
import { mapPoint } from '../../../core/screen/displays.ts'
import type { Action } from '../../../core/screen/input/actions.ts'
import { durationOf } from '../../../core/screen/input/plan.ts'
import { planOf, TWO_SCREENS } from './plans.ts'

const longWait = { type: 'wait', ms: 15_000 }

test.each<[Action[], string]>([
  [[], 'actions must be a non-empty list'],
  [Array(81).fill({}), 'at most 80 actions per call'],
  [[longWait, { type: 'constructor' }], 'action 2: type must be key, text, click, move, scroll or wait'],
  [[{ type: 'key', key: '++' }], 'key is empty'],
  [[{ type: 'key', key: 'Ctrl+toString' }], 'unknown key "toString". Use names like Enter'],
  [[{ type: 'text' }], 'action 1: text is empty'],
  [[{ type: 'text', text: 'x'.repeat(2001) }], 'action 1: text is longer than 2000 characters'],
  [[{ type: 'scroll', amount: 0.4 }], 'action 1: scroll amount must be a non-zero number (positive = up)'],
  [[{ type: 'click', x: 1921, y: 50 }], "x/y 1921,50 is outside screen 1's image (1920x1080)"],
  [[{ type: 'click', x: null, y: 50 }], 'is outside screen 1'],
  [[{ type: 'move', x: 1, y: 1, screen: 3 }], 'there is no screen 3; this PC has 2'],
  [Array(5).fill(longWait), 'these actions take longer than 60 s; split them over several calls'],
])('refusal %#', (actions, why) => {
  expect(() => planOf(actions)).toThrow(why)
})

test.each<[Action, string, number]>([
  [{ type: 'key', key: 'ctrl + Page_Up+' }, 'Pressed ctrl+Page_Up', 120],
  [{ type: 'key', key: 'Cmd+C', hold_ms: 5 }, 'Pressed win+C', 90],
  [{ type: 'key', key: 'F12', hold_ms: 5000 }, 'Pressed F12', 2060],
  [{ type: 'text', text: 'a😀' }, 'Typed 3 character(s)', 36],
  [{ type: 'click', x: '0', y: 1080, button: 'right' }, 'Right-clicked at 0,1080', 220],
  [{ type: 'click', x: 5, y: 6, double: true }, 'Double-clicked at 5,6', 360],
  [{ type: 'scroll', amount: 80 }, 'Scrolled up 50', 80],
  [{ type: 'wait', ms: 20_000 }, 'Waited 15.0 s', 15_000],
])('%j is told as "%s"', (action, line, ms) => {
  const { log, steps } = planOf([action])
  expect([log, durationOf(steps)]).toEqual([[line], ms])
})

test('a minute is allowed to the millisecond, and Cmd is no key on Windows', () => {
  expect(planOf(Array(4).fill(longWait)).log).toHaveLength(4)
  expect(() => planOf([{ type: 'key', key: 'Cmd+C' }], { platform: 'win32' })).toThrow('unknown key "Cmd"')
})

test('a pixel of a screenshot is found on the desktop', () => {
  expect(mapPoint(960, 540, 2, TWO_SCREENS)).toEqual({
    nx: 46821,
    ny: 32790,
    x: 1280,
    y: 720,
    px: 1920,
    py: 1080,
  })
  const one = TWO_SCREENS.slice(0, 1)
  expect(mapPoint(960, 540, 1, one)).toMatchObject({ nx: 32785, ny: 32798 })
  expect(mapPoint(1920, 1080, 1, one)).toMatchObject({ nx: 65535, ny: 65535 })
  expect(() => mapPoint(1, 1, 1, [])).toThrow('no screen sizes yet: call screenshot_screen first')
})
