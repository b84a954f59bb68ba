import { expect, test } from 'vitest'
import { fileNameOf, guessMime, mimeKind } from '../../common/files.ts'
import { isId, uid } from '../../common/ids.ts'
import { safeJson } from '../../common/json.ts'
import { Limiter, TtlCache } from '../../common/limits.ts'
import { codeBlock } from '../../common/markdown.ts'
import { truncate } from '../../common/text.ts'
import { sleep, withTimeout } from '../../common/time.ts'
import { estimateTokens } from '../../common/tokens.ts'

test('long texts keep head and tail around a note', () => {
  expect(truncate('abcdefghij', 5)).toBe('abc\n\n…[5 characters cut]…\n\nij')
  expect(truncate('abcdefghij', 0)).toBe('\n\n…[10 characters cut]…\n\n')
  expect(truncate('abcde', 5)).toBe('abcde')
  expect(truncate(undefined, 5)).toBe('')
})

test('token estimates count values, not field names', () => {
  const image = { type: 'image_url', image_url: { url: 'x'.repeat(9000) } }
  for (const [value, tokens] of [
    ['', 0],
    ['four', 2],
    [[image], 800],
    [{ type: 'file', file: {} }, 2000],
    [true, 1],
    [null, 0],
    [{ role: 'user', content: ['abc', 7] }, 4],
  ] as const)
    expect(estimateTokens(value), JSON.stringify(value)).toBe(tokens)
})

test("a model's JSON is found inside its words", () => {
  expect(safeJson('Sure:\n```json\n{"a": 1}\n```')).toEqual({ a: 1 })
  expect(safeJson('[1, 2]')).toEqual([1, 2])
  expect(safeJson('{"a": 1', null)).toBeNull()
})

test('a title keeps its letters as the name of a file', () => {
  for (const [title, name] of [
    ['Übersicht Müller 2026', 'Übersicht Müller 2026'],
    ['План: A/B?\n', 'План AB'],
    ['../.x.', 'x'],
    [`${'x'.repeat(59)}🎉`, 'x'.repeat(59)],
    ['"?"', 'chat'],
  ])
    expect(fileNameOf(title, 'chat')).toBe(name)
})

test('file kinds and types by name', () => {
  expect(mimeKind('image/png', 'a.docx')).toBe('image')
  expect(mimeKind('', 'REPORT.PDF')).toBe('pdf')
  expect(guessMime('a.tar.gz')).toBe('application/octet-stream')
  expect(guessMime('x.constructor')).toBe('application/octet-stream')
  expect(guessMime('png')).toBe('image/png')
})

test('ids are safe file names', () => {
  expect(uid('c_')).toMatch(/^c_[\w-]{12}$/)
  expect(isId(uid('c_'))).toBe(true)
  for (const bad of ['', '..', 'a.b', 'constructor', '__proto__', 'a.b', 'x'.repeat(129), 5, null])
    expect(isId(bad)).toBe(false)
})

test('a freed slot goes to whoever has waited longest', async () => {
  const limiter = new Limiter(1)
  const order: string[] = []
  const task = (name: string) => () => sleep(5).then(() => void order.push(name))
  const first = limiter.run(task('first'))
  const second = limiter.run(task('second'))
  await first
  await Promise.all([second, limiter.run(task('late'))])
  expect(order).toEqual(['first', 'second', 'late'])
  expect(limiter.active).toBe(0)
})

test('task starts keep their distance', async () => {
  const limiter = new Limiter(5, 40)
  const starts: number[] = []
  // The first task may be late in reading the clock.
  const before = Date.now()
  await Promise.all([1, 2, 3].map(() => limiter.run(() => void starts.push(Date.now()))))
  expect(starts[2] - before).toBeGreaterThanOrEqual(78)
})

test('a full cache drops the key inserted first', () => {
  const cache = new TtlCache<string, number>(1000, 2)
  for (const [i, key] of ['a', 'b', 'c'].entries()) cache.set(key, i)
  expect([cache.get('a'), cache.get('b'), cache.get('c')]).toEqual([undefined, 1, 2])
})

test('waits end by signal and by time', async () => {
  const stop = new AbortController()
  setTimeout(() => stop.abort(), 5)
  await expect(sleep(5000, stop.signal)).rejects.toThrow('aborted')
  await expect(sleep(5000, stop.signal)).rejects.toThrow('aborted')
  await expect(withTimeout(sleep(100), 20, 'web_fetch')).rejects.toThrow('web_fetch timed out after 0 s')
})

test('code cannot end its own block', () => {
  expect(codeBlock('a `b`', 'js')).toBe('```js\na `b`\n```')
  expect(codeBlock('```\nx\n````')).toBe('`````\n```\nx\n````\n`````')
})
