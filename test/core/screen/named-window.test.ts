import { expect, test } from 'vitest'
import { windowsNamed } from '../../../core/screen/named-window.ts'

const LETTER = { title: '*Letter.odt — LibreOffice Writer', program: 'libreoffice.libreoffice-writer' }
const SAVE = { title: 'Save Document?', program: LETTER.program }
const NEWS = { title: 'News — Mozilla Firefox', program: 'Navigator.firefox' }
const TERMINALS = { title: 'How to use the terminal — Mozilla Firefox', program: NEWS.program }
const SHELL = { title: 'anna@pc: ~', program: 'gnome-terminal-server.Gnome-terminal' }
const SHOPPING = { title: 'Shopping list – Notes', program: 'notes.Notes' }
const LIST = { title: 'List – Editor', program: 'editor.Editor' }
const BOB = { title: 'Bob’s list', program: 'notes.Notes' }

test.each([
  ['the only one that holds the word', 'letter.odt', [SHOPPING, LETTER], [LETTER]],
  ['its program, by the end of the title', 'Firefox', [LETTER, NEWS], [NEWS]],
  ['its program, which the title does not name', 'Terminal', [LETTER, SHELL], [SHELL]],
  ['a program, but not its question', 'LibreOffice', [SAVE, LETTER], [LETTER]],
  ['a whole title that others hold, too', "bob's list", [{ title: 'Not Bob’s list either' }, BOB], [BOB]],
  ['the topmost of several with one title', 'News', [TERMINALS, { ...NEWS }, NEWS], [NEWS]],
  ['none', 'Mail', [LETTER, NEWS], []],
  ['a word of two titles', 'List', [SHOPPING, LIST], [SHOPPING, LIST]],
  ['a program with two windows', 'Firefox', [NEWS, TERMINALS], [NEWS, TERMINALS]],
  ['a program, or a page about such', 'terminal', [TERMINALS, SHELL], [TERMINALS, SHELL]],
])('a name may mean %s', (_, name, windows, meant) => {
  expect(windowsNamed(name, windows)).toEqual(meant)
})
