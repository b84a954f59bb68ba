/** The programs for macOS are JavaScript: here they run against a small stand-in for the system. */
import { readFile } from 'node:fs/promises'
import { runInNewContext } from 'node:vm'
import { expect, test } from 'vitest'
import { readControls } from '../../../core/screen/controls/elements.ts'
import type { Action } from '../../../core/screen/input/actions.ts'
import { macScript } from '../../../core/screen/input/mac.ts'
import { accessibilityAdvice } from '../../../core/screen/mac-scripts.ts'
import { HOSTILE, planOf } from './plans.ts'

/** A list of elements answers for all of them at once. */
const elements = (all: any[]) =>
  Object.assign(all, {
    name: () => all.map((one) => one.properties().name),
    properties: () => all.map((one) => one.properties()),
  })
const element = (properties: object, ...children: object[]) => ({
  properties: () => properties,
  uiElements: elements(children),
})

function mac({ isTrusted = true, window = '', others = [] as string[] } = {}) {
  const posted: unknown[] = []
  const save = element({ name: 'Save', class: 'button', position: [5, 6], size: [70, 20], enabled: false })
  const notes = element({ name: 'My Notes', class: 'window', position: [0, 0], size: [400, 300] }, save)
  const program = {
    ...element({ name: 'Notes' }, notes),
    windows: elements([notes, ...others.map((name) => element({ name }))]),
  }
  const system = {
    ObjC: { import() {}, unwrap: (value: unknown) => value },
    delay() {},
    Application: () => ({
      applicationProcesses: { whose: () => () => [program] },
      keystroke: (text: string) => posted.push(text),
    }),
    $: {
      NSProcessInfo: { processInfo: { environment: { objectForKey: () => window } } },
      AXIsProcessTrusted: () => isTrusted,
      CGEventPost: (_tap: number, event: unknown[]) => posted.push(event.join(' ')),
      CGEventCreateKeyboardEvent: (_: null, code: number, down: boolean) => [down ? 'down' : 'up', code],
      CGEventCreateMouseEvent: (_: null, type: number, { x, y }: any) => ['mouse', type, x, y],
      CGEventSetFlags: (event: unknown[], flags: number) => event.push(flags.toString(16)),
      CGEventSetIntegerValueField: (event: unknown[], _field: number, click: number) => event.push(click),
    },
  }
  return { posted, run: (script: string) => runInNewContext(script, system) }
}

const scriptOf = (actions: Action[], window = '') =>
  macScript(planOf(actions, { window, platform: 'darwin' }))

test('keys carry their modifiers, clicks their count, and text arrives as it was written', async () => {
  const { posted, run } = mac()
  const actions = [
    { type: 'key', key: 'Cmd+C' },
    { type: 'click', x: 960, y: 540, screen: 2, double: true },
    { type: 'text', text: HOSTILE },
  ]
  const script = await scriptOf(actions, 'notes')
  expect(script).toMatch(/^[ -~\n]*$/)
  expect(run(script)).toMatch(
    /^Brought 'My Notes' to the front\nPressed win\+C\n.*\n.*\nForeground window: My Notes$/,
  )
  expect(posted).toEqual([
    ...['down 55 100000', 'down 8 100000', 'up 8 100000', 'up 55 0'],
    ...[
      'mouse 5 1280 720',
      'mouse 1 1280 720 1',
      'mouse 2 1280 720 1',
      'mouse 1 1280 720 2',
      'mouse 2 1280 720 2',
    ],
    HOSTILE,
  ])
})

test('a name that fits two windows sends nothing, and a whole title goes before a longer one', async () => {
  const key = [{ type: 'key', key: 'a' }]
  const { posted, run } = mac({ others: ['Notes'] })
  expect(run(await scriptOf(key, 'note'))).toContain("Several windows match 'note': My Notes | Notes. ")
  expect(posted).toEqual([])
  const called = await scriptOf(key, 'notes')
  expect(mac({ others: ['Notes'] }).run(called)).toMatch(/^Brought 'Notes' to the front/)
})

test('without the window or the permission nothing is sent', async () => {
  const key = [{ type: 'key', key: 'a' }]
  const { posted, run } = mac()
  expect(run(await scriptOf(key, 'Mail'))).toBe("No window matched 'Mail'. Visible windows: My Notes")
  expect(posted).toEqual([])
  const refusal = await scriptOf(key)
    .then(mac({ isTrusted: false }).run)
    .catch(String)
  expect(accessibilityAdvice(refusal)).toContain('Privacy & Security > Accessibility')
})

test.each(['', 'NOTES'])('the controls are listed for the window %j', async (window) => {
  const program = await readFile('core/screen/controls/list-mac.js', 'utf8')
  expect(readControls(JSON.parse(mac({ window }).run(`${program}\nrun()`)))).toMatchObject([
    { name: 'My Notes', role: 'window', enabled: true },
    { name: 'Save', bounds: { x: 5, y: 6, width: 70, height: 20 }, enabled: false },
  ])
})
