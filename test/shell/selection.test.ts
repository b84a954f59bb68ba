import { expect, test } from 'vitest'
import { mayBePassword } from '../../shell/desktop/x11/selection.ts'

test.each([
  ['Sommerregen!', true],
  ['correct horse 7', true],
  ['INV-2026-0815', true],
  ['Gelassenheit', true],
  ['the pursuit of happiness', false],
  ['We meet on 12 May at the station, as usual.', false],
  ['Milk\n2 eggs', false],
  ['https://example.com/a?b=1', false],
  ['ann@example.com', false],
  ['', false],
])('%j from a browser may be a password: %s', (text, may) => expect(mayBePassword(text)).toBe(may))
