import { expect, test } from 'vitest'
import { redactRecord, redactText } from '../../../core/export/redact.ts'
import { worked } from '../../work.ts'

const TWENTY = 'abcdefghij0123456789'

test.each([
  [`Key sk-or-v1-${TWENTY}, then`, 'Key [redacted], then'],
  [`sk-${TWENTY} task-${TWENTY}`, `[redacted] task-${TWENTY}`],
  [`ghp_${TWENTY} github_pat_${TWENTY}`, '[redacted] [redacted]'],
  ['AKIAABCDEFGHIJ012345 AKIAABCDEFGHIJ0123456', '[redacted] AKIAABCDEFGHIJ0123456'],
  ['xoxb-123456789012 xoxz-123456789012', '[redacted] xoxz-123456789012'],
  ['authorization: bearer abc.def-123456', 'authorization: Bearer [redacted]'],
  [
    'Password: hunter2; API-KEY = abc, passwords: many',
    'Password: [redacted]; API-KEY = [redacted], passwords: many',
  ],
  ['{"password":"x \\"y\\" z","user":"ann"}', '{"password":[redacted],"user":"ann"}'],
  ['{"out":"{\\"secret\\": \\"x y\\",\\"a\\":1}"}', '{"out":"{\\"secret\\": [redacted],\\"a\\":1}"}'],
  [
    'input("Password: ")\n\nA paragraph.\n\nprint("done")',
    'input("Password: ")\n\nA paragraph.\n\nprint("done")',
  ],
  ['It asks "Your password: " and says "no".', 'It asks "Your password: " and says "no".'],
  [
    '{"code":"input(\\"Password: \\")\\nprint(\\"a\\")"}',
    '{"code":"input(\\"Password: \\")\\nprint(\\"a\\")"}',
  ],
  ['password: "open\nA paragraph, "quoted".', 'password: [redacted]\nA paragraph, "quoted".'],
  ['user="ann" password=") x" {"secret": " y z"}', 'user="ann" password=[redacted] {"secret": [redacted]}'],
  ['log("password: hunter2 was wrong")', 'log("password: [redacted] was wrong")'],
  ['In C:\\Users\\ann\\x.txt and d:/work/a', 'In <path> and <path>'],
  ['{"path":"C:\\\\Users\\\\ann\\\\x.txt"}', '{"path":"<path>"}'],
  ['/home/ann/x.txt /home/ann https://example.com/home', '<path> /home/ann https://example.com/home'],
  ['{"path":"/Users/ann/a/b.md","text":"Hello you"}', '{"path":"<path>","text":"Hello you"}'],
])('%s', (text, hidden) => {
  expect(redactText(text)).toBe(hidden)
  expect(redactText(text, false)).toBe(text)
})

test('a record hides what stands under the name of a secret, at any depth', () => {
  const record = { env: [{ api_key: 'abc', port: 80 }], Password: 'hunter2', file: '/home/ann/a.txt' }
  expect(redactRecord(record)).toEqual({
    env: [{ api_key: '[redacted]', port: 80 }],
    Password: '[redacted]',
    file: '<path>',
  })
  expect(redactRecord(record, false)).toBe(record)
})

test('a long text takes no long time', () => {
  const long = 1_000_000
  const started = worked()
  for (const piece of ['sk-or-', 'C:\\a\\', '/home/a/', 'password:"', 'Bearer ', 'a:/', 'secret =  '])
    redactText(piece.repeat(long / piece.length))
  redactText(`password: "${'x'.repeat(long)}`)
  expect(worked() - started).toBeLessThan(5000)
})
