import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { keepFailures } from '../../shell/keep-failures.ts'
import type { Shell } from '../../shell/shell.ts'
import { start } from '../start.ts'

test('the file of failures holds neither saved keys nor passwords, and nothing of a private chat', async () => {
  await using bench = await start()
  for (const level of ['error', 'warn'] as const) {
    const printed = vi.spyOn(console, level).mockReturnValue()
    onTestFinished(() => printed.mockRestore())
  }
  keepFailures({ launch: { dataDir: bench.dir }, core: bench.app } as Shell)
  bench.app.store.setSecret('githubToken', 'plain words as a key')
  const chat = await bench.post('/api/chats', { private: true })

  const refusal = Object.assign(new Error('Refused'), { headers: { authorization: 'Bearer abc123def456' } })
  console.error('The list could not be read:', refusal)
  console.warn('Sent "plain words as a key" and password=hunter2')
  const tellOfTitle = () => console.error(`No model has named the chat ${chat.id}: "My illness" is none`)
  tellOfTitle()
  // Its last failures may come after its end.
  await bench.delete(`/api/chats/${chat.id}`)
  tellOfTitle()

  const log = readFileSync(join(bench.dir, 'logs', 'failures.log'), 'utf8')
  expect(log).toMatch(/^\S+Z error The list could not be read: Error: Refused\n {4}at /)
  expect(log).toMatch(/^\S+Z warn Sent /m)
  expect(log).not.toMatch(/abc123|plain words|hunter2|illness/)
})
