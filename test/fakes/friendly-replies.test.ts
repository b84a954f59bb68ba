import { expect, test } from 'vitest'
import { validateMermaid } from '../../common/diagrams/validate-mermaid.ts'
import { validateVegaLite } from '../../common/diagrams/validate-vega-lite.ts'
import { ownDownloads, swarmNote } from '../core/agents/crew.ts'
import { start } from '../start.ts'
import { friendlyReply, playPractice } from './friendly-replies.ts'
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
  const tour = 'Spawn three agents: one to list my Cloudflare zones, and two to check this PC.'
  expect(ask(tour, [...TOOLS, 'spawn_swarm']).tools).toMatchObject([{ name: 'spawn_swarm' }])
  expect(ask('read README.md', []).tools).toBeUndefined()
  expect(ask('Show me a table').text).toContain('| Egg |')
  expect(ask('hi').text).toContain('practice model')
  const file = 'Attached file "a.txt":\n```txt\nA chart\n```\n\n[Attached: a.txt (file id f_1)]'
  expect(ask(`${file}\n\nShow me a table`).text).toContain('| Egg |')
})

test('without a key the practice model shows what its greeting offers', async () => {
  await ownDownloads()
  const chatModel = { provider: 'local', id: 'practice', server: 'fake' } as const
  await using bench = await start({ signedIn: false, settings: { chatModel } })
  playPractice(bench.model)
  bench.model.answer = (call) => ({ ...friendlyReply(call), pace: 0 })
  let decision: 'allow' | 'deny' = 'allow'
  bench.app.approvals.request = async () => decision
  const say = async (text: string) => {
    const { parts } = await bench.ask((await bench.post('/api/chats')).id, text)
    return parts.map((part) => (part.type === 'text' ? part.text : '')).join('')
  }
  const drawn = (text: string) => /```(?:mermaid|vegalite)\n(.*?)\n```/s.exec(text)?.[1]

  const greeting = await say('hello')

  const wishes: [word: string, asked: string, outcome: (said: string) => unknown, holds: string][] = [
    ['swarm', 'Run a swarm for me', () => swarmNote(bench), '**What to eat.** The smokehouse'],
    ['document', 'Write a document with a table', (said) => said, 'a file that you can download'],
    ['chart', 'Draw a chart', (said) => validateVegaLite(drawn(said)), '"ok":true'],
    ['diagram', 'Draw a flow chart', (said) => validateMermaid(drawn(said)), '"ok":true'],
    ['artifact', 'Show me an artifact', () => bench.get('/api/artifacts'), 'Tip calculator'],
    ['schedule', 'Make a schedule', () => bench.get('/api/schedules'), 'Stretch your legs'],
  ]
  for (const [word, asked, outcome, holds] of wishes) {
    expect(greeting).toContain(`*${word}*`)
    const said = await say(asked)
    expect(said, asked).not.toContain('what came back')
    expect(JSON.stringify(await outcome(said)), asked).toContain(holds)
  }

  const [, reading] = /`(read .+?)`/.exec(greeting)!
  expect(await say(reading)).toContain('# Brennic AI')
  expect(await say('list this folder')).toContain('Downloads')

  decision = 'deny'
  expect(await say('Write a document')).toContain('what came back')
})
