import { expect, test } from 'vitest'
import { markedPieces, withoutBoldMarks, withSmallNotes } from '../../common/marked-text.ts'

const SIGNS = { isBold: 'B', isItalic: 'I', isStruck: 'S', isCode: 'C' }

/** "{B I|words}" are bold and italic. */
const shown = (text: string) =>
  markedPieces(text)
    .map(({ text, address, note, script, ...looks }) => {
      const signs = Object.keys(looks).map((look) => SIGNS[look as keyof typeof SIGNS])
      const about = [...signs.sort(), script, note && `note ${note}`, address].filter(Boolean).join(' ')
      return about ? `{${about}|${text}}` : text
    })
    .join('')

test.each([
  ['**Due:** _now_, ~~20 €~~15 €', '{B|Due:} {I|now}, {S|20 €}15 €'],
  ['***stop*** **a *b*** ***a** b*', '{B I|stop} {B|a }{B I|b} {B I|a}{I| b}'],
  ['`**kwargs` and **`x`**', '{C|**kwargs} and {B C|x}'],
  [
    '[Heat](https://a.test/Heat_(physics)), **[here](mailto:a@b.test)**',
    '{https://a.test/Heat_(physics)|Heat}, {B mailto:a@b.test|here}',
  ],
  [
    'So it is[^1], says[^ann].\n[^1]: Smith',
    'So it is{sup note 1|1}, says{note ann|[^ann]}.\n{sup note 1|1} Smith',
  ],
  ['H<sub>2</sub>O, 2 \\* 3', 'H{sub|2}O, 2 * 3'],
  ['这是**重点**内容', '这是{B|重点}内容'],
  ['*🎉 Party*, *€5*, *\0 is*', '{I|🎉 Party}, {I|€5}, {I|\0 is}'],
])('marks are read: %s', (text, expected) => {
  expect(shown(text)).toBe(expected)
})

test.each([
  'Kund*innen und Schüler*innen',
  'All *.doc and *.txt, 2*3*4, (a)*(b)*(c), 5 * 3 * 2',
  'snake_case_name, def __init__(self), C:\\Temp\\_old_, https://a.test/_x_/',
  'Köln, __.__.2027, ____________',
  'Price* without tax\n*until May',
  "it`s Ann`s, [no](javascript:x), [a](b.pdf), '**'",
])('signs that mean themselves stay: %s', (text) => {
  expect(
    markedPieces(text)
      .map((piece) => piece.text)
      .join(''),
  ).toBe(text)
  expect(shown(text)).toBe(text)
})

test('in a cell only bold words are marked', () => {
  expect(withoutBoldMarks('**Sum** of *a*, _b_ and ***c***')).toBe('Sum of *a*, _b_ and c')
})

test('footnotes have small marks where Markdown is drawn without them', () => {
  expect(withSmallNotes('So[^1], `[^a]`.\n[^1]: Ann\n```\n[^1]\n```')).toBe(
    'So<sup>1</sup>, `[^a]`.\n<sup>1</sup> Ann\n```\n[^1]\n```',
  )
})
