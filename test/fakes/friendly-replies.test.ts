import { expect, test } from 'vitest'
import { friendlyReply } from './friendly-replies.ts'
import type { ReceivedRequest } from './http-server.ts'

const TOOLS = ['read_file', 'list_directory', 'run_powershell', 'web_search']

test('the practice model runs errands with the tools that it is offered', () => {
  const ask = (content: string, names = TOOLS) => {
    const tools = names.map((name) => ({ function: { name } }))
    const body = { messages: [{ role: 'user', content }], tools }
    return friendlyReply({ body } as ReceivedRequest)
  }
  for (const [text, name, args] of [
    ['Please read README.md and tell me', 'read_file', { path: 'README.md' }],
    ['list this folder', 'list_directory', { path: '.' }],
    ['run `uname -a`', 'run_powershell', { command: 'uname -a' }],
    ['search for tide tables', 'web_search', { query: 'tide tables' }],
  ] as const)
    expect(ask(text).tools, text).toEqual([{ name, args }])
  expect(ask('read README.md', []).tools).toBeUndefined()
  expect(ask('Show me a table').text).toContain('| Egg |')
  expect(ask('hi').text).toContain('practice model')
})
