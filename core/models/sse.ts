import { readLines } from './lines.ts'

export interface StreamEvent {
  event: string
  data: string
}

/** Reads server-sent events, as many at a time as have arrived. */
export async function* readSSE(body: AsyncIterable<Uint8Array>): AsyncGenerator<StreamEvent[]> {
  let name = ''
  let data: string[] = []
  const finish = (events: StreamEvent[]) => {
    if (data.length) events.push({ event: name || 'message', data: data.join('\n') })
    name = ''
    data = []
    return events
  }
  for await (const lines of readLines(body)) {
    const events: StreamEvent[] = []
    for (const line of lines) {
      if (line.startsWith('data:')) data.push(line.slice(line[5] === ' ' ? 6 : 5))
      else if (line.startsWith('event:')) name = line.slice(6).trim()
      else if (!line) finish(events)
    }
    yield events
  }
  yield finish([])
}
