import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { IS_LINUX, IS_WIN } from '../../../core/system/platform.ts'
import type { Bench } from '../../start.ts'
import { homeWith } from '../file-index/home.ts'
import { call, startWithHands } from './pc-hands.ts'

let bench: Bench
beforeAll(async () => {
  bench = await startWithHands()
  return () => bench[Symbol.asyncDispose]()
})
beforeEach(() => {
  bench.bridge.opened = []
})

test('what was given to a chat opens under its own name, also where an old one lies in the home folder', async () => {
  await homeWith('Plan.csv', 'Plan/old.txt')
  bench.app.downloadsDir = join(bench.dir, 'Downloads')
  const { id: fileId } = await bench.upload('Plan.csv', 'Day,Hour')
  const { id } = await bench.post('/api/chats')
  bench.model.reply({ tools: [{ name: 'open_target', args: { target: 'Plan.csv' } }] }, 'Done.')
  const { parts } = await bench.ask(id, 'Open it', { attachmentIds: [fileId] })
  const path = join(bench.dir, 'Downloads/Plan.csv')
  expect(parts[0]).toMatchObject({ result: expect.stringContaining(`Opened ${path}.`) })
  expect([bench.bridge.opened, readFileSync(path, 'utf8')]).toEqual([[path], 'Day,Hour'])
  // A folder of the home folder, or a whole path, is what it says.
  for (const target of ['Plan', '~/Plan.csv']) {
    bench.model.reply({ tools: [{ name: 'open_target', args: { target } }] }, 'Done.')
    await bench.ask(id, 'Open that')
  }
  expect(bench.bridge.opened.slice(1)).toEqual([join(homedir(), 'Plan'), join(homedir(), 'Plan.csv')])
  // What the person has written in it since is there when it opens again.
  writeFileSync(path, 'Mine')
  bench.model.reply({ tools: [{ name: 'open_target', args: { target: 'Plan.csv' } }] }, 'Done.')
  await bench.ask(id, 'Open it again')
  expect([bench.bridge.opened.at(-1), readFileSync(path, 'utf8')]).toEqual([path, 'Mine'])
  const tool = bench.app.tools.forMain().find(({ name }) => name === 'open_target')!
  expect(tool.summary!({ target: fileId }, { app: bench.app, chatId: id })).toBe('Open Plan.csv')
})

test('what a private chat was given opens nowhere, and no other file in its place', async () => {
  await homeWith('Plan.csv')
  const { id } = await bench.post('/api/chats', { private: true })
  const { id: fileId } = await bench.upload('Plan.csv', 'Day,Hour', { private: '1', chat: id })
  bench.model.reply({ tools: [{ name: 'open_target', args: { target: 'Plan.csv' } }] }, 'Done.')
  const { parts } = await bench.ask(id, 'Open it', { attachmentIds: [fileId] })
  expect(parts[0]).toMatchObject({ result: expect.stringContaining('kept in a private chat alone') })
  expect(bench.bridge.opened).toEqual([])
})

test('addresses and paths open with the programs of this PC', async () => {
  const open = (target: string) => call(bench, 'open_target', { target })
  const targets = ['https://example.com/a', 'mailto:ann@example.com', 'C:/Users', 'C:\\Users', '~/Downloads']
  for (const target of targets) expect(await open(target)).toBe(`Opened ${target}`)
  expect(bench.bridge.opened).toEqual([
    ...targets.slice(0, 3),
    IS_WIN ? 'C:\\Users' : join(homedir(), 'C:\\Users'),
    join(homedir(), 'Downloads'),
  ])

  bench.bridge.openPath = async () => 'No program opens that.'
  expect(await open('~/odd.xyz')).toBe('Error: No program opens that.')
  expect(await open('bbc.com/news')).toBe(
    'Error: No program opens that. A website opens as https://bbc.com/news.',
  )
  expect(await open(`${bench.url}/?t=x`)).toContain('open only in its own window')
  expect(bench.bridge.opened).toHaveLength(targets.length)
})

test.runIf(IS_LINUX)('a program opens by the name that people call it', async () => {
  const menu = join(bench.dir, 'menu/applications')
  await mkdir(menu, { recursive: true })
  const add = (id: string, fields: string) =>
    writeFile(join(menu, `${id}.desktop`), `[Desktop Entry]\n${fields}`)
  const trace = join(bench.dir, 'opened by name')
  await add(
    'org.example.Sums',
    `Name=Sums\nName[de]=Taschenrechner\nExec=touch "${trace}" %U\n[Desktop Action New]\nName=New\nExec=false`,
  )
  await add('one', 'Name=Blue Notes\nExec=true')
  await add('two', 'Name=Red Notes\nExec=true')
  await add('three', 'Name=Fox Web Browser\nExec=true')
  await add('hidden', 'Name=Secret\nNoDisplay=true\nExec=true')
  vi.stubEnv('XDG_DATA_HOME', join(bench.dir, 'menu'))
  vi.stubEnv('XDG_DATA_DIRS', bench.dir)
  bench.bridge.openPath = async (path) => `There is no file or folder ${path}.`
  const open = (target: string) => call(bench, 'open_target', { target })

  expect(await open('taschenrechner')).toBe('Started Sums')
  await expect.poll(() => existsSync(trace)).toBe(true)
  expect(await open('red notes')).toBe('Started Red Notes')
  expect(await open('fox browser')).toBe('Started Fox Web Browser')
  expect(await open('notes')).toBe('Error: Several programs are called so. Name one: Blue Notes, Red Notes.')
  expect(await open('secret')).toMatch(
    /There is no file or folder .*secret\. No program is called so either\.$/,
  )
  vi.unstubAllEnvs()
})

test('the clipboard is read and written', async () => {
  expect(await call(bench, 'clipboard_read', {})).toBe('(clipboard has no text)')
  expect(await call(bench, 'clipboard_write', { text: 'größer' })).toBe(
    'Copied 6 characters to the clipboard.',
  )
  expect(await call(bench, 'clipboard_read', {})).toBe('Clipboard:\ngrößer')
  bench.bridge.clipboard = 'x'.repeat(80_000)
  expect(await call(bench, 'clipboard_read', {})).toBe(
    `Clipboard:\n${'x'.repeat(35_000)}\n\n…[30000 characters cut]…\n\n${'x'.repeat(15_000)}`,
  )
  bench.bridge.clipboardWrite = async () => {
    throw new Error('The clipboard is busy.')
  }
  expect(await call(bench, 'clipboard_write', { text: '' })).toBe('Error: The clipboard is busy.')
})

test('this PC describes itself', async () => {
  const lines = (await call(bench, 'system_info', {})).split('\n')
  expect(lines.map((line) => line.split(':')[0])).toEqual([
    'Host',
    'OS',
    'CPU',
    'RAM',
    'Uptime',
    'GPU',
    'Disks',
    'Listening',
    'Local models',
  ])
  expect(lines[7]).toMatch(/^Listening: 11434=(True|False), 8080=\w+, 8642=\w+, 3000=\w+$/)
  expect(lines[8]).toContain('fake/small-free')
})
