import { expect, test } from 'vitest'
import { keyInput } from '../../shell/browser/keys.ts'

test.each([
  ['Return', 'Enter', 0],
  ['page down', 'PageDown', 0],
  ['arrowleft', 'ArrowLeft', 0],
  ['Ctrl + Shift + f5', 'F5', 10],
  ['ctrl++', '+', 2],
  ['space', ' ', 0],
])('"%s" is a key', (written, key, modifiers) => {
  expect(keyInput(written)).toEqual({ type: 'key', key, modifiers })
})

test('a word that is no key is refused: without its modifier, a letter would be typed', () => {
  expect(() => keyInput('hello')).toThrow('There is no key "hello".')
  expect(() => keyInput('mod+a')).toThrow('There is no key "mod".')
})
