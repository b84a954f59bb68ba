import { expect, test } from 'vitest'
import type { ModelInfo, ModelMessage } from '../../../common/models/models.ts'
import { encodeBody } from '../../../core/models/encode.ts'
import { Store } from '../../../core/store/store.ts'
import { userContent } from '../../../core/uploads/attachments.ts'
import { saveUpload } from '../../../core/uploads/uploads.ts'
import { freshFolder } from '../../start.ts'

const decode = (pieces: Buffer[]) => Buffer.concat(pieces).toString()

test('a big shared text is encoded once, and the whole is plain JSON', () => {
  const code = { type: 'text' as const, text: 'let é = "1"\n'.repeat(10_000) }
  const ask = (text: string): { messages: ModelMessage[]; model: string } => ({
    messages: [
      { role: 'system', content: 'Be brief.' },
      { role: 'user', content: [{ type: 'text', text }, code, { type: 'text', text: '!' }, code] },
    ],
    model: 'm',
  })
  const first = encodeBody(ask('Why?'))
  const second = encodeBody(ask('How?'))
  expect(decode(first)).toBe(JSON.stringify(ask('Why?')))
  expect(decode(second)).toBe(JSON.stringify(ask('How?')))
  expect(second[1]).toBe(first[1])
  expect(second[3]).toBe(first[1])
})

test('half a character never reaches a model', () => {
  const half = 'ok \u{1F600}'.slice(0, -1)
  const big = { type: 'text' as const, text: half.padStart(200_000) }
  const sent = decode(
    encodeBody({
      messages: [
        { role: 'user', content: half },
        { role: 'user', content: [big] },
      ],
    }),
  )
  expect(sent).not.toContain('\\ud')
  expect(JSON.parse(sent).messages[0].content).toBe('ok \uFFFD')
  expect(JSON.parse(sent).messages[1].content[0].text.endsWith('ok \uFFFD')).toBe(true)
})

test('agents that hold the same picture share its bytes', async () => {
  const store = new Store(await freshFolder())
  const picture = await saveUpload(store, 'plan.png', 'image/png', Buffer.alloc(100_000, 7))
  const request = async () => {
    const content = await userContent(store, 'Look', [picture], { vision: true } as ModelInfo)
    return { messages: [{ role: 'user' as const, content }] }
  }
  const [first, second] = await Promise.all([request(), request()])
  const later = await request()
  expect(decode(encodeBody(first))).toBe(JSON.stringify(first))
  expect(new Set([first, second, later].map((body) => encodeBody(body)[1])).size).toBe(1)
})
