import { expect, onTestFinished, test, vi } from 'vitest'
import { assignRefs, formatSnapshot, readControls } from '../../../core/screen/controls/elements.ts'
import { enumerateDesktopElements } from '../../../core/screen/controls/listing.ts'
import { resolveElementActions } from '../../../core/screen/controls/resolve.ts'
import type { Action } from '../../../core/screen/input/actions.ts'
import { raiseWindow, visibleTitles } from '../../../core/screen/linux-windows.ts'
import { fakeProgram } from '../../fakes/program.ts'
import { call, startWithHands } from '../tools/pc-hands.ts'
import { TWO_SCREENS } from './plans.ts'

const SAVE = { name: 'Save', role: 'button', x: 100, y: 200, w: 40, h: 80 }
const seen = { lastScreens: TWO_SCREENS, lastSnapshot: assignRefs(readControls(SAVE)) }
const resolve = (action: Action, change = {}) =>
  resolveElementActions([action], readControls({ ...SAVE, ...change }), seen)

test('controls are told one to a line, 350 at most', () => {
  const odd = {
    title: ` Pay\n[9] ${'x'.repeat(99)}`,
    type: 'edit',
    bounds: { x: 1.5, width: 'no' },
    disabled: true,
  }
  const lines = formatSnapshot({ controls: readControls([odd, ...Array(350).fill(SAVE)]) }, '').split('\n')
  expect(lines[1]).toBe(`[1] edit "Pay [9] ${'x'.repeat(82)}" (disabled) bounds 2,0 0x0`)
  expect(lines.slice(350)).toEqual([
    '[350] button "Save" bounds 100,200 40x80',
    '(showing the first 350 of 351 controls)',
  ])
})

test('a number becomes the middle of its control, on the screen that shows it', () => {
  const text = { type: 'text', text: 'Hi', ref: 1 }
  expect(resolve(text, { x: 108 })).toEqual([{ type: 'click', x: 96, y: 180, screen: 2 }, text])
  const onTheEdge = readControls([SAVE, { ...SAVE, x: -20 }])
  expect(resolveElementActions([{ type: 'move', element: '2' }], onTheEdge, seen)).toMatchObject([
    { x: 0, screen: 2 },
  ])
  expect(() => resolveElementActions([text], onTheEdge, { ...seen, lastScreens: [] })).toThrow(
    'Element [1] is not on a captured screen.',
  )
})

test.each<[Action, object, string]>([
  [{ element: 2 }, {}, 'Element [2] is gone.'],
  [{ element: 1 }, { enabled: false, x: 0 }, 'Element [1] is disabled.'],
  [{ element: 1 }, { h: 89, name: 'Delete' }, 'Element [1] moved since the snapshot.'],
  [{ element: 1 }, { name: 'Delete' }, 'Element [1] changed since the snapshot.'],
  [{ element: 1, type: 'scroll' }, {}, 'Element [1] can only be used with click or type actions.'],
])('%j on a control with %j is refused', (action, change, why) => {
  expect(() => resolve({ type: 'click', ...action }, change)).toThrow(why)
})

test('with the setting off there are no numbers', async () => {
  await using bench = await startWithHands()
  await bench.put('/api/settings', { numberDesktopControls: false })
  expect(await call(bench, 'pc_snapshot', {})).toMatch(/^Numbered desktop controls are off/)
  expect(await call(bench, 'pc_input', { actions: [{ type: 'click', element: 1 }] })).toMatch(
    /^Not done: Numbered desktop controls are off/,
  )
})

test('under Wayland, windows are raised and controls placed through the extension, and never by a guess', async () => {
  onTestFinished(() => void vi.unstubAllEnvs())
  vi.stubEnv('DISPLAY', undefined)
  vi.stubEnv('WAYLAND_DISPLAY', 'wayland-0')
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:path=/nowhere')
  const withShadow = { name: 'Notes', x: 0, y: 0, w: 440, h: 340 }
  fakeProgram('python3', `console.log('${JSON.stringify({ title: 'Notes', controls: [withShadow, SAVE] })}')`)
  const list = () => enumerateDesktopElements('', [], new AbortController().signal)

  fakeProgram('gdbus', 'process.exit(1)')
  expect(await list()).toEqual({ controls: [], advice: expect.stringContaining('prereqs.sh') })
  vi.stubEnv('XDG_CURRENT_DESKTOP', 'KDE')
  expect([(await list()).advice, await visibleTitles()]).toEqual([
    'This desktop does not tell where the window lies.',
    '(this desktop does not let apps list windows)',
  ])

  const frame = JSON.stringify({ x: 1000, y: 500, width: 400, height: 300 })
  fakeProgram(
    'gdbus',
    `const [method, part] = process.argv.slice(-2)
    if (part === 'ScreenSize') console.log('(<(1440, 900)>,)')
    else if (part.endsWith('.List')) console.log(\`('["-notes", "Bob’s list", "My list"]',)\`)
    else console.log(method.endsWith('Frame') ? \`('${frame}',)\` : \`('\${JSON.parse(part)}',)\`)`,
  )
  expect((await list()).controls[1].bounds).toEqual({ x: 1080, y: 680, width: 40, height: 80 })
  expect([await raiseWindow('-n'), await raiseWindow("bob's list"), await raiseWindow('Mail')]).toEqual([
    { title: '-notes' },
    { title: 'Bob’s list' },
    undefined,
  ])
  await expect(raiseWindow('list')).rejects.toThrow("Several windows match 'list': Bob’s list | My list.")

  // On a display at 150 or 200 % programs of X have two pixels for each of these units.
  vi.stubEnv('DISPLAY', ':9')
  for (const missing of ['wmctrl', 'xprop']) fakeProgram(missing, 'process.exit(1)')
  fakeProgram(
    'xwininfo',
    `console.log('Absolute upper-left X: 0\\nAbsolute upper-left Y: 0\\nWidth: 2880\\nHeight: 1800')`,
  )
  expect((await list()).controls[1].bounds).toEqual({ x: 2160, y: 1360, width: 80, height: 160 })
})
