import { expect, test } from 'vitest'
import { starterForMode } from '../../../common/chats/modes.ts'
import { extractVariables, renderTemplate } from '../../../common/prompt-library/variables.ts'

const NO_BLANKS = `{{${'a'.repeat(41)}}} {{a.b}} {{  }}`

test.each([
  ['Hi {{ Client }} and {{client}}', { ' CLIENT': '$& Co' }, ['Client'], 'Hi $& Co and $& Co'],
  ['{{due date}}/{{due   date}}', { 'due date': 0, other: '' }, ['due date'], '0/0'],
  ['{{{{name}}}} {{{{name}} {{{{', {}, [], '{{name}} {{name}} {{'],
  ['{{{{{{x}}', { x: 'y' }, ['x'], '{{y'],
  [NO_BLANKS, {}, [], NO_BLANKS],
  ['{{a}} {{b}}', { a: '{{b}}', b: 'B' }, ['a', 'b'], 'B B'],
  ['{{a}} {{b}} {{c}}', { a: '{{b}}!', b: '{{C}}?', c: 'c' }, ['a', 'b', 'c'], 'c?! c? c'],
])('%j is filled', (body, values, variables, text) => {
  expect(extractVariables(body)).toEqual(variables)
  expect(renderTemplate(body, values)).toBe(text)
})

test.each([
  [' ', {}, 'Template body is empty.'],
  ['{{Client}}', { client: '  ' }, 'Missing value for "{{Client}}".'],
  ['{{constructor}}', {}, 'Missing value for "{{constructor}}".'],
  ['{{a}} {{b}}', { a: 'A', b: '{{ a }}' }, 'Missing value for "{{a}}".'],
])('%j is refused', (body, values, sentence) => expect(() => renderTemplate(body, values)).toThrow(sentence))

test('values that double the text with every blank are refused', () => {
  const names = Array.from({ length: 22 }, (_, at) => `v${at}`)
  const values = Object.fromEntries(names.map((name, at) => [name, `{{v${at + 1}}}`.repeat(2)]))
  expect(() => renderTemplate(names.map((name) => `{{${name}}}`).join(''), values)).toThrow('too long')
})

// Were the text read anew for each blank, this would take minutes.
test('forty thousand different blanks are filled', () => {
  const names = Array.from({ length: 40_000 }, (_, at) => `v${at}`)
  const values = Object.fromEntries(names.map((name) => [name, name]))
  expect(renderTemplate(names.map((name) => `{{${name}}}`).join(''), values)).toBe(names.join(''))
})

test('a mode is found however its id is written', () => {
  const ids = ['Deep Research', 'bid-pack', 'verify', 'chat', 'constructor', undefined]
  expect(ids.map(starterForMode)).toEqual(['Deep research: ', 'Bid pack: ', 'Verify: ', '', '', ''])
})
