import { EventEmitter } from 'node:events'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { traySnapshot } from '../../common/tray.ts'
import { parseCombination } from '../../shell/desktop/combinations.ts'
import { helperServices } from '../../shell/desktop/helper/services.ts'
import type { JumpItem } from '../../shell/desktop/tray.ts'
import { applyLoginItemWindows } from '../../shell/login-item.ts'
import type { Shell } from '../../shell/shell.ts'
import { parseJumpListArgv } from '../../shell/tray/actions.ts'
import { clearTaskbar, startTaskbar, updateTray } from '../../shell/tray/taskbar.ts'
import { fakeProgram } from '../fakes/program.ts'
import { start } from '../start.ts'

/** A shell whose taskbar only notes what it is given. */
async function withTaskbar() {
  const bench = await start()
  const taskbar = { setJumpList: vi.fn<(items: JumpItem[]) => void>(), setState: vi.fn() }
  const window = Object.assign(new EventEmitter(), { state: { focused: false } })
  const shell = { core: bench.app, desktop: { taskbar }, window } as unknown as Shell
  startTaskbar(shell)
  return { bench, shell, window, ...taskbar }
}

test('arguments name actions, in order; anything else is none', () => {
  const args = [
    '--quiet',
    '--show-agents',
    '--open-chat=c_1',
    '--open-chat=../x',
    '--open-chat',
    '--constructor',
  ]
  expect(parseJumpListArgv([...args, '--new-chat=1'])).toEqual([
    { type: 'show-agents' },
    { type: 'open-chat', id: 'c_1' },
  ])
})

test('many changes of chats rebuild the Jump List once, and each of its items is understood', async () => {
  const { bench, setJumpList } = await withTaskbar()
  const { store } = bench.app
  const chat = store.createChat(store.settings.chatModel)
  chat.messages.push({ id: 'm1', role: 'user', text: 'Hi', createdAt: 1, attachments: [] })
  store.saveChat(chat)
  // A chat that nobody has written in would only stand beside the item "New chat".
  store.createChat(store.settings.chatModel)
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  setJumpList.mockClear()
  for (let count = 0; count < 10; count++) {
    bench.app.events.emit('chat.meta', null)
    vi.advanceTimersByTime(100)
  }
  vi.advanceTimersByTime(3999)
  expect(setJumpList).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1)
  const [[items]] = setJumpList.mock.calls
  const actions = parseJumpListArgv(items.map(({ argument }) => argument))
  expect(actions).toHaveLength(items.length)
  expect([actions[0], actions.at(-1)]).toEqual([{ type: 'open-chat', id: chat.id }, { type: 'quit-app' }])

  // The same list is not given again.
  bench.app.events.emit('chat.meta', null)
  vi.advanceTimersByTime(60_000)
  expect(setJumpList).toHaveBeenCalledOnce()
})

test('the button shows work, and flashes for an approval until the person looks', async () => {
  const { bench, shell, window, setState, setJumpList } = await withTaskbar()
  const shows = () => [setState.mock.lastCall![0], setJumpList.mock.lastCall![0].length > 0]
  bench.app.events.emit('approval.resolved', { id: 'stray', decision: 'deny' })
  void bench.app.approvals.request({ tool: 'paint_wall', risk: 'exec' })
  updateTray(shell, traySnapshot({ working: 1, waiting: 1 }))
  expect(shows()).toEqual([{ progress: true, flash: true }, true])

  await bench.put('/api/settings', { windowsTaskbar: { enabled: false } })
  expect(shows()).toEqual([{ progress: false, flash: false }, false])
  await bench.put('/api/settings', { windowsTaskbar: { enabled: true } })
  window.state.focused = true
  window.emit('changed')
  expect(shows()).toEqual([{ progress: true, flash: false }, true])

  shell.quitting = true
  clearTaskbar(shell)
  expect(shows()).toEqual([{ progress: false, flash: false }, false])
})

/** Answers as the helper of Windows does, and as a person who clicks on everything at once. */
const HELPER = `
console.log('WARNING: a remark of the compiler')
require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
  const [id, order, ...given] = line.split(' ')
  if (order === 'tray') console.log('0 shown\\n0 menu ' + given[2])
  if (order === 'notify') console.log('0 notice\\n0 wake')
  if (order === 'pointer') console.log(id + ' -640 480')
  if (order === 'bind') console.log(id + ' ' + (given.slice(1).join() === '6,74'))
  if (order === 'bind') setImmediate(() => setInterval(() => console.log('0 pressed ' + given[0]), 20))
  if (order === 'idle') process.exit(3)
}).on('close', () => process.exit())`

test('a helper carries any text both ways, and its end leaves nobody waiting', async () => {
  fakeProgram('powershell.exe', HELPER)
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  const heard = new Set<unknown>()
  const hear = (what: unknown) => void heard.add(what)
  const about = { appName: 'Test', appId: 'test', icons: '', enginePid: () => 1 }
  const services = helperServices('win32', about, { emit: hear })
  onTestFinished(services.end!)
  expect(services.notify('Too early', '', () => {})).toBe(false)

  const menu = [{ id: 'a b\n%é', label: 'Line\n0 sessionEnd \ud83d', click: () => hear('item') }]
  services.openTray({ clicked() {}, shown: hear }).show({ tooltip: 'Two words', title: '', menu })
  expect(await services.pointer()).toEqual({ x: -640, y: 480 })
  expect(services.notify('Done', '', () => hear('notice'))).toBe(true)
  expect(await services.grabKeys!(parseCombination('Alt+Space')!, () => hear('taken'))).toBe(undefined)
  await services.grabKeys!(parseCombination('Ctrl+Shift+J')!, () => hear('key'))
  await expect.poll(() => [...heard]).toEqual([true, 'item', 'notice', 'wake', 'key'])

  expect(await services.idleSeconds()).toBe(undefined)
  expect([heard.has(false), services.notify('Late', '', () => {})]).toEqual([true, false])
  expect(warn).toHaveBeenCalledWith(expect.stringContaining('exit 3'))
})

test('the sign-in entry of Windows is written when the setting changes, in order', async () => {
  const folder = fakeProgram(
    'reg',
    `require('fs').appendFileSync(__dirname + '/asked', process.argv.slice(2) + '\\n')`,
  )
  await Promise.all([true, true, false].map(applyLoginItemWindows))
  expect(readFileSync(join(folder, 'asked'), 'utf8').trim().split('\n')).toEqual([
    expect.stringMatching(/^add,.*conhost\.exe --headless ".*brennic-ai.*" --quiet --tray,\/f$/),
    expect.stringMatching(/^delete,/),
  ])
})
