import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { playOnLinux } from '../../../core/screen/input/linux.ts'
import { uinputOps } from '../../../core/screen/input/uinput.ts'
import { configure } from '../../config.ts'
import { PATIENCE } from '../../patience.ts'
import { freshFolder } from '../../start.ts'
import { planOf } from './plans.ts'

test.each([
  ['A!', '+42 +30 -30 -42 +42 +2 -2 -42'],
  ['é', '+29 +42 +22 -22 -42 -29 +18 -18 +10 -10 +57 -57'],
  ['\r\n+', '+28 -28 +42 +13 -13 -42'],
  ['0\\', '+11 -11 +43 -43'],
])('%j is typed on the US layout', (text, keys) => {
  const ops = uinputOps(planOf([{ type: 'text', text }]).steps)
  expect(ops.flatMap(([op, code, down]) => (op === 'k' ? `${down ? '+' : '-'}${code}` : [])).join(' ')).toBe(
    keys,
  )
})

test('the events reach the kernel in its own form', async () => {
  const folder = await freshFolder()
  const uinput = join(folder, 'uinput')
  await writeFile(uinput, '')
  // A plain file stands for the device: it takes every request, and both devices append to it.
  await writeFile(
    join(folder, 'sitecustomize.py'),
    'import fcntl, os\nfcntl.ioctl = lambda device, *_: fcntl.fcntl(device, fcntl.F_SETFL, os.O_APPEND)',
  )
  configure({ uinput })
  onTestFinished(() => void vi.unstubAllEnvs())
  vi.stubEnv('PYTHONPATH', folder)
  vi.stubEnv('DISPLAY', undefined)
  const plan = planOf([
    { type: 'click', x: 960, y: 540, screen: 2, button: 'middle' },
    { type: 'scroll', amount: -3 },
    { type: 'key', key: 'Esc' },
  ])
  const limits = { signal: new AbortController().signal, timeoutMs: PATIENCE }
  const told = await playOnLinux(plan, limits, {
    clipboardRead: async () => '',
    clipboardWrite: async () => {},
  })
  expect(told).toMatch(/^Middle-clicked at 960,540\nScrolled down 3\nPressed Esc\nForeground window: [^\n]*$/)

  // The kernel hears of no place twice.
  const place = ['3 0 46820,3 1 32791', '3 0 46821,3 1 32790']
  const bytes = await readFile(uinput)
  const events: string[] = []
  for (let at = 16; at < bytes.length; at += 24)
    events.push(`${bytes.readUInt16LE(at)} ${bytes.readUInt16LE(at + 2)} ${bytes.readInt32LE(at + 4)}`)
  expect(events.join(',').split(/,0 0 0,?/)).toEqual([
    ...[...place, ...place, '1 274 1', ...place, '1 274 0'],
    ...['2 8 -3', '1 1 1', '1 1 0', ''],
  ])
})
