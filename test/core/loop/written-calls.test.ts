import { expect, test } from 'vitest'
import { CallFilter, writtenCalls } from '../../../core/loop/written-calls.ts'
import { WRITTEN_CALLS } from '../../fakes/written-calls.ts'

const TOOLS = ['list_directory', 'search']
const CALLS = [
  { name: 'list_directory', args: { path: 'Documents\nand more' } },
  { name: 'search', args: { query: 'tea' } },
]

/** Hears a text letter by letter: what was said at which letter, and the calls at its end. */
function hear(text: string, tools = TOOLS) {
  let said = ''
  let heard = 0
  let firstSaidAt = -1
  const filter = new CallFilter(tools, (piece) => {
    if (!said) firstSaidAt = heard
    said += piece
  })
  for (const letter of text) {
    heard++
    filter.hear(letter)
  }
  const saidBeforeEnd = said
  return { firstSaidAt, saidBeforeEnd, ...filter.end(), said }
}

test.each(Object.entries(WRITTEN_CALLS))('calls written as text are calls (%s)', (_, write) => {
  for (const calls of [CALLS, CALLS.slice(1)]) {
    const { saidBeforeEnd, calls: found } = hear(write(calls))
    expect(saidBeforeEnd).toBe('')
    expect(found.map(({ name, args }) => ({ name, args: JSON.parse(args) }))).toEqual(calls)
  }
})

test.each<[text: string, letters: number]>([
  ['Hello.', 1],
  ['\n\n**Hello.**', 3],
  ['[1] says so.', 2],
  ['```python\nprint(1)\n```', 4],
  ['```json\n{"title": "Tea"}\n```', 12],
  ['{"name": "Anna", "age": 30}', 11],
  ['{"name": "search", "version": "1.0.0"}', 21],
  ['<div>Hello</div>', 2],
  ['`search` finds it.', 2],
])('%j is shown from its letter %i on', (text, letters) => {
  const { firstSaidAt, saidBeforeEnd, calls } = hear(text)
  expect(firstSaidAt).toBe(letters)
  expect(saidBeforeEnd).toBe(text)
  expect(calls).toEqual([])
})

const ONE = WRITTEN_CALLS.bare(CALLS.slice(1))
const TAGGED = WRITTEN_CALLS.tagged(CALLS)

test.each([TAGGED, WRITTEN_CALLS.marked(CALLS)])(
  'words may stand before calls with a tag (%#)',
  (written) => {
    const { said, words, calls } = hear(`I'll look.\n<b>Soon.</b>\n\n${written}`)
    expect(said.trim()).toBe("I'll look.\n<b>Soon.</b>")
    expect(words).toBe(said.trim())
    expect(calls.map(({ name }) => name)).toEqual(CALLS.map(({ name }) => name))
  },
)

test('a call without arguments is one', () => {
  expect(hear('{"name": "search"}').calls).toMatchObject([{ name: 'search', args: '{}' }])
})

test.each([
  ['a call that is talked about', `${ONE}\n\nSo does a call look.`],
  ['a call behind words', `A call looks like this:\n\n${ONE}`],
  ['a call with a tag in a code block', `It looks like this:\n\n\`\`\`xml\n${TAGGED}\n\`\`\``],
  ['a call with a tag within a line', `Models write ${WRITTEN_CALLS.tagged(CALLS.slice(1))}`],
  ['a call with a tag that is talked about', `So:\n${TAGGED}\n\nThat is all.`],
  ['a tool that is not there', '{"name": "format_disk", "arguments": {}}'],
  ['a call beside one that is none', `${ONE}\n{"name": "Anna", "arguments": {}}`],
  ['a call that was cut off', ONE.slice(0, -4)],
  ['a record with more in it', '{"name": "search", "arguments": {}, "description": "Finds things"}'],
])('%s stays a reply', (_, text) => {
  expect(writtenCalls(text, TOOLS)).toEqual([])
  expect(hear(text)).toMatchObject({ calls: [], said: text })
})

test('without tools every text streams as it comes', () => {
  expect(hear(ONE, []).firstSaidAt).toBe(1)
})
