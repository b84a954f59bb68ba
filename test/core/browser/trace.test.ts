import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { BrowserTraceStore } from '../../../core/browser/trace.ts'
import { freshFolder } from '../../start.ts'

const step = (bytes: number) => ({ tool: '', label: '', url: '', title: '', image: Buffer.alloc(bytes) })

test.each([
  { bytes: 10, steps: 101, kept: 100, last: '0101' },
  { bytes: 3_000_000, steps: 10, kept: 8, last: '0010' },
  { bytes: 27_000_000, steps: 2, kept: 1, last: '0002' },
])('of $steps steps of $bytes bytes the newest $kept stay', async ({ bytes, steps, kept, last }) => {
  const dir = await freshFolder()
  const store = new BrowserTraceStore(dir)
  for (let count = 0; count < steps; count++) await store.record('../t1', step(bytes))
  const entries = store.list('../t1')
  expect([entries.length, entries.at(-1)!.id]).toEqual([kept, last])
  expect(readdirSync(join(dir, 'browser-traces', '_t1'))).toEqual([
    ...entries.map(({ thumb }) => thumb),
    'index.json',
  ])
})

test('after a restart a tab with an old id starts with nothing', async () => {
  const dir = await freshFolder()
  await new BrowserTraceStore(dir).record('t1', step(10))
  expect(await new BrowserTraceStore(dir).record('t1', step(0))).toMatchObject({ id: '0001', thumb: null })
  expect(readdirSync(join(dir, 'browser-traces', 't1'))).toEqual(['index.json'])
})
