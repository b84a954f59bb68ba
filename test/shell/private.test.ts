import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { runProgram } from '../../core/system/platform.ts'
import { createWindow } from '../../shell/window/main-window.ts'
import { inPageOf } from './in-page.ts'
import { startScreen } from './screen.ts'
import { startShell } from './start-shell.ts'

test('what is typed into a private chat stands nowhere in the data folder, and what stood there has gone', async () => {
  const screen = await startScreen()
  const { bench, shell, end } = await startShell()
  onTestFinished(async () => {
    await end()
    await screen[Symbol.asyncDispose]()
  })
  // The engine's notes of the pages that were open, as versions before have left them.
  const sessions = join(bench.dir, 'engine', 'window', 'Default', 'Sessions')
  mkdirSync(sessions, { recursive: true })
  writeFileSync(join(sessions, 'Apps_1'), 'wombat-1 wombat-2')

  await createWindow(shell)
  const inPage = (expression: string) => inPageOf(shell.window, expression)
  const isThere = (selector: string) =>
    expect.poll(() => inPage(`!!document.querySelector('${selector}')`).catch(() => false)).toBe(true)
  const press = async (button: string) => {
    await isThere(`${button}:enabled`)
    await inPage(`document.querySelector('${button}').click()`)
  }
  const type = (text: string) =>
    inPage(
      `document.querySelector('#composer').focus(), document.execCommand('insertText', false, '${text}')`,
    )
  bench.model.reply('Fine.')
  await press('[aria-label="Private chat"]')
  await isThere('.composer-private')
  await type('wombat-1')
  await press('[title="Send (Enter)"]')
  await bench.event('msg.done')
  await type('wombat-2')
  shell.quitting = true
  await shell.desktop.end()
  const found = await runProgram('grep', ['-rlaE', 'wombat-[12]|w.o.m.b.a.t.-.[12]', bench.dir])
  expect(found.out).toBe('')
})
