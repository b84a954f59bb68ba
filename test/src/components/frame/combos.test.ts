import { expect, test } from 'vitest'
import {
  defaultKeyBindings,
  normalizeCombo,
  validateBindings,
  validateCombo,
} from '../../../../common/shortcuts.ts'
import { comboLabel } from '../../../../src/components/widgets/key-combos.ts'

test.each([
  ['Shift+Ctrl+K', 'ctrl+shift+k'],
  [' cmd + option + x', 'ctrl+alt+x'],
  ['ctrl+a+b', ''],
  ['ctrl+shift', ''],
  [undefined, ''],
])('%s is written "%s"', (combo, text) => expect(normalizeCombo(combo)).toBe(text))

test.each([
  ['', 'binding is empty'],
  ['k', 'invalid combo "k": needs a modifier (ctrl, alt or shift) plus a key'],
  ['ctrl++', 'invalid combo "ctrl++": empty part'],
  ['ctrl+a+b+c+d', 'invalid combo "ctrl+a+b+c+d": too many parts'],
  ['ctrl+cmd+k', 'invalid combo "ctrl+cmd+k": duplicate modifier "cmd"'],
  ['ctrl+a+b', 'invalid combo "ctrl+a+b": more than one key'],
  ['a+', 'invalid combo "a+": empty part'],
  ['ctrl+shift', 'invalid combo "ctrl+shift": missing key'],
  ['Ctrl+F13', 'invalid combo "Ctrl+F13": unknown key "f13"'],
  ['Ctrl+F12', null],
])('"%s" is refused with %s', (combo, error) => expect(validateCombo(combo).error).toBe(error))

test('two commands cannot share their keys', () => {
  expect(validateBindings(defaultKeyBindings)).toEqual({ ok: true, errors: [] })
  expect(validateBindings({ ...defaultKeyBindings, 'new-chat': 'Shift+Ctrl+A' }).errors).toEqual([
    'toggle-agents: duplicate combo "ctrl+shift+a" already used by "new-chat"',
  ])
  expect(validateBindings({ ...defaultKeyBindings, stop: 'ctrl+shift+f' }).errors).toEqual([
    'stop: duplicate combo "ctrl+shift+f" already used by "find-files"',
  ])
  expect(validateBindings([]).errors).toEqual(['bindings must be an object of command id to combo'])
})

test('keys are shown as the keyboard has them', () => {
  expect(comboLabel('ctrl+shift+o', { mac: false })).toBe('Ctrl+Shift+O')
  expect(comboLabel('ctrl+alt+space', { mac: true })).toBe('Cmd+Option+Space')
  expect(comboLabel('nonsense+more', { mac: false })).toBe('')
})
