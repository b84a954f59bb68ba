import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { readJson, writeJsonAtomic } from '../../../core/store/json.ts'
import { Store } from '../../../core/store/store.ts'
import { expectReport } from '../../log.ts'
import { allFiles, dataFolder } from './folder.ts'

test('a damaged file is set aside, and one that cannot be read stays', () => {
  expectReport(/damaged\.json is damaged\. It was set aside/)
  const dir = dataFolder({ 'damaged.json': '{"half": ' })
  expect(readJson(join(dir, 'missing.json'), 'nothing')).toBe('nothing')
  expect(readJson(join(dir, 'damaged.json'), 'nothing')).toBe('nothing')
  writeJsonAtomic(join(dir, 'damaged.json'), { new: true })
  const aside = readdirSync(dir).find((name) => name.startsWith('damaged.json.broken-'))
  expect(allFiles(dir)[aside!]).toBe('{"half": ')

  mkdirSync(join(dir, 'folder.json'))
  expect(() => readJson(join(dir, 'folder.json'), 'nothing')).toThrow('EISDIR')
  expect(() => writeJsonAtomic(join(dir, 'folder.json'), 1)).toThrow()
  expect(readdirSync(dir).filter((name) => name.endsWith('.tmp'))).toEqual([])
})

/** Rewrites every kind of file without a pause; each says twice which round wrote it. */
const WRITER = `
const { Store } = await import(process.argv[1])
const store = new Store(process.argv[2])
const chat = store.createChat({ provider: 'openrouter', id: 'a/b' })
for (let round = 1; ; round++) {
  const filling = 'x'.repeat(300_000)
  store.saveSettings({ systemPrompt: round + filling + round })
  store.setSecret('braveKey', round + filling + round)
  chat.title = round + filling + round
  store.saveChat(chat, true)
  store.flushAll()
  if (round === 1) console.log('writing')
}`

test('whenever the program is killed, every file is whole', async () => {
  const dir = dataFolder()
  for (let kill = 0; kill < 6; kill++) {
    const module = join(import.meta.dirname, '../../../core/store/store.ts')
    const writer = spawn(process.execPath, ['--input-type=module', '-e', WRITER, module, dir])
    await once(writer.stdout, 'data')
    await new Promise((resolve) => setTimeout(resolve, 13 * kill))
    writer.kill('SIGKILL')
    await once(writer, 'exit')

    const store = new Store(dir)
    const titles = store.listChats().map((chat) => store.getChat(chat.id)!.title)
    expect(titles).toHaveLength(kill + 1)
    for (const text of [store.settings.systemPrompt, store.getSecret('braveKey'), ...titles])
      expect(text).toMatch(/^(\d+)x{300000}\1$/)
    expect(readdirSync(dir).filter((name) => name.includes('broken'))).toEqual([])
  }
})
