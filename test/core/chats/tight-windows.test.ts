import { expect, test } from 'vitest'
import { start } from '../../start.ts'

const LOCAL = { provider: 'local', id: 'fake/small-free', server: 'fake' }

const numbers = (row: number) => [row, row * 7919, row * 104_729, (row * 31) % 997].join(',')
const FILES = {
  'rows.csv': `id,a,b,c\n${Array.from({ length: 3000 }, (_, row) => numbers(row)).join('\n')}`,
  'server.log': Array.from(
    { length: 900 },
    (_, n) =>
      `2026-12-27T10:${n}:07.${n}Z 10.0.${n}.7 [0x${(n * 7919).toString(16)}] GET /a/${n}?t=${n * 31} 200`,
  ).join('\n'),
}

/** What a server refuses for its length is sent again, and no answer shows it. */
test.each([4096, 8192, 32_768, 65_536])(
  'files of numbers are answered in a window of %i tokens',
  async (window) => {
    for (const kind of ['llama-server', 'vllm'] as const) {
      await using bench = await start({ signedIn: false, server: { kind, window } })
      bench.model.answer = 'Of numbers.'
      for (const name of ['rows.csv', 'server.log'] as const) {
        const { id } = await bench.post('/api/chats', { model: LOCAL })
        const attachmentIds = [(await bench.upload(name, FILES[name])).id]
        const asked = await bench.ask(id, 'What does this file tell?', { attachmentIds })
        expect(asked).toMatchObject({ status: 'done' })
        for (const text of ['And then?', 'Hello?']) expect((await bench.ask(id, text)).status).toBe('done')
      }
      expect(bench.model.refused.length).toBeLessThan(4)
    }
  },
)

test('a long day in Chinese is answered to its end, and its server rarely refuses', async () => {
  await using bench = await start({ signedIn: false, server: { kind: 'llama-server', window: 32_768 } })
  bench.model.answer = '今天天气很好我们去公园散步吧'.repeat(100)
  const { id } = await bench.post('/api/chats', { model: LOCAL })
  for (let n = 0; n < 60; n++) {
    const { status } = await bench.ask(id, `${n} ${'请告诉我关于这个城市的历史和文化'.repeat(9)}`)
    expect([n, status]).toEqual([n, 'done'])
  }
  expect(bench.model.refused.length).toBeLessThan(3)
})
