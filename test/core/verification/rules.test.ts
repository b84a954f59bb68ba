import { expect, test } from 'vitest'
import { claimsOf, splitSentences } from '../../../core/verification/claims.ts'
import { extractDate, validateJudge } from '../../../core/verification/judge.ts'

test.each([
  [' One.\n\nTwo?! Three ', ['One.', 'Two?!', 'Three']],
  ['It takes 3.5 kW, says heat.example. Really.', ['It takes 3.5 kW, says heat.example.', 'Really.']],
  ['**It is "cheap."** Go.', ['**It is "cheap."**', 'Go.']],
  ['一。二！', ['一。', '二！']],
])('the sentences of %j', (text, sentences) => expect(splitSentences(text)).toEqual(sentences))

test('24 entries are kept and 12 checked, counted before the empty ones are dropped', () => {
  const entries = Array.from({ length: 30 }, (_, n) => ({
    claim: n === 1 ? ' ' : `Claim ${n}`,
    kind: 'rumour',
  }))
  const claims = claimsOf(entries, ['A sentence.'])
  expect(claims.map(({ id }) => id).slice(0, 2)).toEqual(['c1', 'c3'])
  expect(claims).toHaveLength(23)
  expect(claims.filter(({ verdict }) => verdict === 'pending')).toHaveLength(11)
  expect(claims[11]).toMatchObject({
    kind: 'fact',
    sentence: 'Claim 12',
    why: 'Over the 12-claim cap, so it was not checked.',
  })
})

const PAGES = [
  { url: 'https://a.example', text: 'The van is 6 m long.' },
  { url: 'https://b.example', text: 'Use ```json fences.' },
]
const judged = (more: object) =>
  JSON.stringify({ verdict: 'supported', url: PAGES[0].url, quote: '6 m long', why: 'It says so.', ...more })

test.each([
  [`\`\`\`json\n${judged({})}\n\`\`\``, 'verified', 'It says so.'],
  [judged({ url: PAGES[1].url, quote: '```json fences' }), 'verified', 'It says so.'],
  ['', 'unconfirmed', 'not usable'],
  [judged({ verdict: 'UNCONFIRMED', why: '' }), 'unconfirmed', 'did not settle'],
  [judged({ verdict: 'verified' }), 'unconfirmed', 'clear verdict'],
  [judged({ url: 'https://a.example/' }), 'unconfirmed', 'never fetched'],
  [judged({ url: PAGES[1].url }), 'unconfirmed', 'not a substring'],
  [judged({ quote: '6 M long' }), 'unconfirmed', 'not a substring'],
  [judged({ quote: ' ' }), 'unconfirmed', 'not a substring'],
])('the judge says %j', (reply, verdict, why) =>
  expect(validateJudge(reply, PAGES)).toMatchObject({ verdict, why: expect.stringContaining(why) }),
)

test.each([
  ['Sept. 3, 2024, changed 2025/1/31T10:00', '2025/1/31'],
  ['2025-13-01 or 1999-01-01 or sept. 3 2024', 'sept. 3 2024'],
  ['Order 12025-01-011, dismay 3 2024', null],
])('the date in %j', (text, date) => expect(extractDate(text)).toBe(date))
