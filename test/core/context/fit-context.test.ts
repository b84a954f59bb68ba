import { describe, expect, test } from 'vitest'
import type { ModelInfo, ModelMessage } from '../../../common/models/models.ts'
import { estimateTokens } from '../../../common/tokens.ts'
import { checkpointBlock } from '../../../core/context/checkpoints.ts'
import { fitContext } from '../../../core/context/fit-context.ts'
import { ownNote } from '../../../core/context/origins.ts'

const LOCAL: ModelInfo = { provider: 'local', id: 'm', name: 'M', context: 32_768, free: true, vision: true }
const BUDGET = 32_768 - 8192

const system: ModelMessage = { role: 'system', content: 'You help.' }
const user = (content: ModelMessage['content']): ModelMessage => ({ role: 'user', content })
const answer = (content: string): ModelMessage => ({ role: 'assistant', content })
const picture = { type: 'image_url' as const, image_url: { url: 'data:image/png;base64,AA' } }

/** One step: the calls with their results, each of `length` characters. */
const step = (name: string, length: number, calls = 1): ModelMessage[] => {
  const ids = Array.from({ length: calls }, (_, i) => `${name}.${i}`)
  return [
    {
      role: 'assistant',
      content: '',
      tool_calls: ids.map((id) => ({ id, type: 'function', function: { name: 'look', arguments: '{}' } })),
    },
    ...ids.map((id): ModelMessage => ({ role: 'tool', tool_call_id: id, content: id.padEnd(length, '.') })),
  ]
}
const steps = (count: number, length: number) =>
  Array.from({ length: count }, (_, i) => step(`s${i}`, length)).flat()

function expectPairs(messages: ModelMessage[]) {
  const calls = messages.flatMap(({ tool_calls = [] }) => tool_calls.map(({ id }) => id))
  const results = messages.flatMap(({ tool_call_id = [] }) => tool_call_id)
  expect(results).toEqual(calls)
}

test('a list that fits stays as it is', () => {
  const messages = [system, user('Hi'), ...steps(5, 4000)]
  const before = structuredClone(messages)
  fitContext(messages, LOCAL)
  expect(messages).toEqual(before)
})

describe('a tool chat with one question never loses it', () => {
  test.each([
    ['many steps', steps(200, 3000)],
    ['many calls in one step', step('wide', 12_000, 20)],
    ['many pictures', steps(40, 10).flatMap((m) => (m.role === 'tool' ? [m, ownNote([picture])] : [m]))],
  ])('%s', (_, answerSoFar) => {
    const question = user([picture, { type: 'text', text: 'What is wrong here?' }])
    const messages = [system, question, ...answerSoFar]
    const newest = messages.findLast(({ role }) => role === 'assistant')
    fitContext(messages, LOCAL, 16_000)
    expect(estimateTokens(messages)).toBeLessThanOrEqual(BUDGET - 16_000)
    expect(question.content).toEqual([picture, { type: 'text', text: 'What is wrong here?' }])
    expect(messages.slice(0, 2)).toEqual([system, question])
    expect(messages).toContain(newest)
    expectPairs(messages)
  })
})

test('old results shrink first, once; then whole turns go, and the summary of older ones last', () => {
  const block = ownNote(checkpointBlock({ summary: {} as any, summaryText: 'We build a boat.' }))
  const turn = (n: number) => [user(`Question ${n}`), ...step(`t${n}`, 10_000), answer(`Answer ${n}`)]
  const messages = [system, block, ...[1, 2, 3, 4, 5, 6, 7, 8, 9].flatMap(turn), user('And now?')]

  const lengths = () => messages.flatMap((m) => (m.role === 'tool' ? m.content.length : []))
  fitContext(messages, LOCAL)
  fitContext(messages, LOCAL, 12_000)
  const cut = 1500 + '\n\n…[8500 characters cut]…\n\n'.length
  expect(lengths()).toEqual([cut, cut, cut, cut, cut, cut, 10_000, 10_000, 10_000])

  fitContext(messages, LOCAL, 18_000)
  expect(messages.slice(0, 2)).toEqual([system, block])
  expect(messages[2].content).toBe('Question 8')
  expectPairs(messages)

  const newest = step('new', 100)
  messages.push(...newest)
  fitContext(messages, LOCAL, BUDGET - 70)
  expect(messages).toEqual([system, user('And now?'), ...newest])
})

test('what the person steers by stays when its step goes', () => {
  const note = ownNote('Steering note from the user (mid-run): use metres')
  const messages = [system, user('Measure it'), ...steps(3, 30_000), note, ...steps(3, 30_000)]
  fitContext(messages, LOCAL, 15_000)
  expect(messages.slice(0, 3)).toEqual([system, user('Measure it'), note])
})

test('a question that is too long by itself is shortened, and its parts are not changed for others', () => {
  const shared = { type: 'text' as const, text: 'x'.repeat(200_000) }
  const question = user([shared, { type: 'text', text: 'Sum it up' }])
  fitContext([system, question], LOCAL)
  expect(JSON.stringify(question.content)).toContain('characters cut')
  expect(question.content.at(-1)).toEqual({ type: 'text', text: 'Sum it up' })
  expect(shared.text).toHaveLength(200_000)
})

test('a conversation at the edge of its window does not begin anew with every question', () => {
  const history: ModelMessage[] = []
  const beginnings = new Set<ModelMessage['content']>()
  for (let n = 0; n < 60; n++) {
    history.push(user(`Question ${n}`))
    const messages = [system, ...history]
    fitContext(messages, LOCAL)
    beginnings.add(messages[1].content)
    history.push(answer('x'.repeat(3600)))
  }
  expect(beginnings.size).toBeLessThan(10)
})

test('a file that is slightly too long loses only what is over, and not every step goes for it', () => {
  const question = user([{ type: 'text', text: 'x'.repeat(40_000) }])
  const messages = [system, question]
  const expectCut = () => {
    fitContext(messages, LOCAL, 14_000)
    expect(BUDGET - 14_000 - estimateTokens(messages)).toBeOneOf([0, 1])
    const [, cut, ...rest] = JSON.stringify(question.content).split(/…\[(\d+) characters cut\]…/)
    expect(rest).toHaveLength(1)
    expect(JSON.stringify(question.content).match(/x{2,}/g)!.join('')).toHaveLength(40_000 - Number(cut))
  }
  expectCut()
  messages.push(...steps(3, 2000))
  expectCut()
  expect(messages).toHaveLength(8)
  // The next question finds it too.
  messages.push(answer('Read.'), user('x '.repeat(500)))
  expectCut()
})
