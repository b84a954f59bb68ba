import { expect, test } from 'vitest'
import { testerUrl, urlOf } from '../../../core/focus-groups/addresses.ts'
import { parseModeratorFindings, withoutDropped } from '../../../core/focus-groups/findings.ts'
import { cleanPersona, cleanPersonas, completeGroup } from '../../../core/focus-groups/personas.ts'
import { scoresOf } from '../../../core/focus-groups/scores.ts'

const COPIED = '## Scores: ease of use 1-10, would use it daily yes/no, one-sentence verdict'

test.each([
  [
    `${COPIED}\nEase of use 1-10: 7\nWould use it daily yes/no: no\nVerdict: Clear but slow`,
    7,
    'no',
    'Clear but slow',
  ],
  [
    `${COPIED}\n- **Ease of use (1–10):** 10/10\n- Daily: Yes\n- **One-sentence verdict:** Fine.`,
    10,
    'yes',
    'Fine.',
  ],
  [`${COPIED}:\n- Ease of use: 12\n- Would use it: maybe\n- *Too fiddly.*`, null, null, 'Too fiddly.'],
  ['Ease of use 2.\n## Scores: ease of use 8, daily yes, one-sentence verdict: Good.', 8, 'yes', 'Good.'],
  ['## Bugs\nEase of use: 3, then ease of use: 4. Verdict:\n\nBetter later.', 4, null, 'Better later.'],
  [COPIED, null, null, ''],
  [undefined, null, null, ''],
])('the scores of %j', (report, ease, daily, verdict) => {
  expect(scoresOf(report)).toEqual({ ease, daily, verdict })
})

test.each([
  ['http://LOCALHOST:3000/app?a=1', 1, 'http://127.0.0.2:3000/app?a=1'],
  ['http://[::1]:3000/', 253, 'http://127.0.0.254:3000/'],
  ['http://127.0.0.1/', 254, 'http://127.0.1.2/'],
  ['http://127.0.0.1/', 500, 'http://127.0.1.248/'],
  ['HTTPS://localhost.example', 1, 'https://localhost.example/'],
  ['http://', 1, ''],
  ['file:///etc/passwd', 1, ''],
])('of %s, tester %i opens %j', (target, n, address) => {
  expect(testerUrl({ url: urlOf(target), perTesterHosts: true }, n - 1)).toBe(address)
})

test.each([
  ['Nurse on night shift, uses a phone', { role: 'Nurse on night shift', device: 'phone' }],
  [
    { who: 'Bo, 60. Mobile only', tasks: ['Pay', 'Leave'] },
    { role: 'Bo', device: 'phone', tasks: 'Pay; Leave' },
  ],
  [
    { title: 'Phone seller', device: 'desktop' },
    { persona: 'Phone seller', device: 'laptop', tasks: '' },
  ],
])('the persona %j', (given, persona) => {
  expect(cleanPersona(given)).toMatchObject(persona)
})

const group = (count: number, given: unknown[], more = {}) =>
  completeGroup({ count, tasksIn: [], logins: [], ...more }, cleanPersonas(given))

test('backups fill a group, and from two on it has a voice user', () => {
  const roles = (count: number, ...given: unknown[]) => group(count, given).map(({ role }) => role)
  const twenty = roles(20, ' ', 7, {}, null)
  expect([0, 8, 17, 19].map((at) => twenty[at])).toEqual([
    'Everyday user on a phone',
    'Everyday user on a phone 2',
    'New user 3',
    'Voice-only user',
  ])
  expect(roles(1, 'Cook')).toEqual(['Cook'])
  expect(roles(2, 'Cook', 'Guest')).toEqual(['Cook', 'Voice-only user'])
  expect(roles(2, 'Cook, by VOICE', 'Guest')).toEqual(['Cook', 'Guest'])
})

test('one task for each tester replaces theirs, fewer fill the gaps, and everybody gets a login', () => {
  const given = [{ role: 'Voice user', tasks: 'Own' }, 'Office admin', { role: 'Boss', login: 'Super admin' }]
  const tasks = (...tasksIn: string[]) => group(3, given, { tasksIn }).map(({ tasks }) => tasks)
  expect(tasks('A', 'B', 'C')).toEqual(['A', 'B', 'C'])
  expect(tasks('A', 'B')).toEqual(['Own', 'B', 'A'])
  const logins = ['viewer', 'Admin', 'super admin'].map((role) => ({ role }))
  expect(group(5, given, { logins }).map(({ login }) => login)).toEqual([0, 1, 2, 0, 1])
})

test.each([
  [
    'Text {"items":[{"name":"A","severity":"high"},null,{"id":7,"title":"B","severity":"3"}]} end',
    'f1 A 1,7 B 3',
  ],
  ['{"findings":[{"id":"x","title":"A"},{"id":"x","title":"B"}]}', 'f1 A 1,f2 B 1'],
  ['It greets {name}. {"findings":[{"title":"A"}]}', ''],
  ['{"findings":"none"}', ''],
])('the findings of %j', (report, listed) => {
  const findings = parseModeratorFindings(report)
  expect(findings.map(({ id, title, severity }) => `${id} ${title} ${severity}`).join()).toBe(listed)
})

test.each([
  ['### Slow\nSteps\n\n#### More\nText\n\n### Ugly\nStays', '### Ugly\nStays'],
  ['1. Slow\n   - Steps\n2. Ugly\n   - Stays', '2. Ugly\n   - Stays'],
  ['**1. Slow**\n- Steps\n\n**2. Ugly**\n- Stays', '**2. Ugly**\n- Stays'],
  ['**1. Slow**\n\n- Steps\n\n- Severity\n\n**2. Ugly**\n\n- Stays', '**2. Ugly**\n\n- Stays'],
  ['1. Slow\n\n   Steps\n\n2. Ugly\n\n   Stays', '2. Ugly\n\n   Stays'],
  ['- It is SLOW\n- Stays', '- Stays'],
  ['### Slow\nSteps\n### Slow search\nStays', '### Slow search\nStays'],
  ['## Slow parts\nStays', 'Stays'],
  ['All like it, though it is slow.\n\n- Nice colours\n- Ugly', '- Nice colours\n- Ugly'],
])('a dropped finding takes its details out of %j', (report, left) => {
  const findings = ['Slow', 'Ugly', 'Slow search'].map((title) => ({
    id: title,
    title,
    severity: 1,
    page: '',
    dropped: title === 'Slow',
  }))
  expect(withoutDropped(report, findings)).toBe(
    `${left}\n\n## Human vote\n\nKept (human-confirmed): Ugly; Slow search\n\nDropped 1 finding(s) by human vote.\n`,
  )
})
