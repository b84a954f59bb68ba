import { expect, test } from 'vitest'
import { readSSE, type StreamEvent } from '../../../core/models/sse.ts'

async function* inPieces(text: string, size: number): AsyncGenerator<Uint8Array> {
  const bytes = Buffer.from(text)
  for (let at = 0; at < bytes.length; at += size) yield bytes.subarray(at, at + size)
}

test('events come out whole, wherever the network cuts the stream', async () => {
  const stream =
    ': hello\n\ndata: grüße 🙂\n\nevent: tool \r\ndata:one\r\ndata:  two\r\nid: 7\r\n\r\n\n\ndata: last'
  const size = Buffer.byteLength(stream)
  for (let piece = 1; piece <= size; piece++) {
    const events: StreamEvent[] = []
    for await (const some of readSSE(inPieces(stream, piece))) events.push(...some)
    expect(events, `in pieces of ${piece}`).toEqual([
      { event: 'message', data: 'grüße 🙂' },
      { event: 'tool', data: 'one\n two' },
      { event: 'message', data: 'last' },
    ])
  }
})
