import { expect, test, vi } from 'vitest'
import { GaveWay, GivenUp, LocalLine, OutOfRoom } from '../../../core/models/local-line.ts'
import { inBackground } from '../../../core/system/background.ts'

const MINUTES = 60_000

/** A request that gets no answer, and fails as a real one does after half an hour of silence. */
function unanswered(signal?: AbortSignal): Promise<never> {
  return new Promise((_, fail) => {
    signal?.addEventListener('abort', () => fail(new Error('aborted')))
    setTimeout(() => fail(new Error('silent')), 30 * MINUTES)
  })
}

test('an agent stands in line for longer than a server may be silent, while that answers others', async () => {
  vi.useFakeTimers()
  try {
    const line = new LocalLine()
    const send = vi.fn(unanswered)
    const waiting = expect(inBackground(() => line.run(send))).rejects.toThrow('silent')
    await vi.advanceTimersByTimeAsync(20 * MINUTES)
    await inBackground(() => line.run(async (_, onPiece) => onPiece()))
    await vi.advanceTimersByTimeAsync(20 * MINUTES)
    expect(send).toHaveBeenCalledTimes(2)
    await vi.advanceTimersByTimeAsync(20 * MINUTES)
    await waiting
  } finally {
    vi.useRealTimers()
  }
})

test('of a swarm only a few requests wait at the server, and more follow as it answers', async () => {
  const line = new LocalLine()
  const answers: (() => void)[] = []
  const stop = new AbortController()
  const send = (signal: AbortSignal | undefined, onPiece: () => void) => {
    answers.push(onPiece)
    return new Promise<void>((_, fail) => signal?.addEventListener('abort', () => fail(new Error('aborted'))))
  }
  const all = Array.from({ length: 20 }, () => inBackground(() => line.run(send, { signal: stop.signal })))
  await expect.poll(() => answers.length).toBe(8)
  for (const begin of answers.slice(0, 3)) begin()
  await expect.poll(() => answers.length).toBe(11)
  stop.abort()
  expect((await Promise.allSettled(all)).every(({ status }) => status === 'rejected')).toBe(true)
  expect(answers).toHaveLength(11)
})

test('agents stand back until the person has a first word, then go on in their old order', async () => {
  const line = new LocalLine()
  const sent: string[] = []
  const answers = new Map<string, () => void>()
  const ask = (name: string) =>
    line.run<void>((signal, onPiece) => {
      sent.push(name)
      return new Promise((done, fail) => {
        answers.set(name, () => {
          onPiece()
          done()
        })
        signal?.addEventListener('abort', () => fail(new Error('aborted')))
      })
    })
  const agents = Array.from({ length: 10 }, (_, i) => `agent ${i}`)
  const all = agents.map((name) => inBackground(() => ask(name)))
  await expect.poll(() => sent).toEqual(agents.slice(0, 8))
  sent.length = 0
  const person = ask('person')
  const late = inBackground(() => ask('late'))
  await new Promise(setImmediate)
  expect(sent).toEqual(['person'])
  answers.get('person')!()
  await person
  await expect.poll(() => sent).toEqual(['person', ...agents.slice(0, 8)])
  for (const name of [...agents, 'late']) {
    await expect.poll(() => sent).toContain(name)
    answers.get(name)!()
  }
  await Promise.all([...all, late])
  expect(sent).toEqual(['person', ...agents, 'late'])
})

test('what nobody misses goes one after the other, and is all dropped for the person', async () => {
  const line = new LocalLine()
  const sent: string[] = []
  const ends: (() => void)[] = []
  const ask = (name: string) => {
    const send = (signal: AbortSignal | undefined) => {
      sent.push(name)
      return new Promise<void>((done, fail) => {
        ends.push(done)
        signal?.addEventListener('abort', () => fail(new Error('aborted')))
      })
    }
    return line.run(send, { isAside: true })
  }
  const [title, ...others] = ['title', 'to-dos', 'more'].map(ask)
  await expect.poll(() => sent).toEqual(['title'])
  ends[0]()
  await title
  await expect.poll(() => sent).toEqual(['title', 'to-dos'])
  const dropped = Promise.allSettled(others)
  await line.run(async () => {})
  for (const { reason } of (await dropped) as PromiseRejectedResult[]) expect(reason).toBeInstanceOf(GivenUp)
  expect(sent).toHaveLength(2)
})

test('what a server reads for the next request of a talk is read to its end, anything else is dropped', async () => {
  const line = new LocalLine()
  const talk = (...said: string[]) => ({
    messages: said.map((content) => ({ role: 'user' as const, content })),
  })
  const events: string[] = []
  const read = async (content: ReturnType<typeof talk>) => {
    const end = Promise.withResolvers<void>()
    const aside = line.run<void>(
      (signal) => {
        signal?.addEventListener('abort', () => end.reject(new Error('aborted')))
        return end.promise
      },
      { isAside: true, content },
    )
    aside.then(
      () => events.push('read'),
      () => events.push('dropped'),
    )
    await new Promise(setImmediate)
    return end
  }
  const ask = () => line.run(async () => events.push('asked'), { content: talk('A', 'B', 'C') })

  await read(talk('A', 'X', '…'))
  await ask()
  const { resolve } = await read(talk('A', 'B', '…'))
  const asked = ask()
  await new Promise(setImmediate)
  resolve()
  await asked
  expect(events).toEqual(['dropped', 'asked', 'read', 'asked'])
})

test('a server whose room was full gets one request after the other, and agents give way to the person', async () => {
  const line = new LocalLine()
  const atWork = new Map<string, { begin(): void; end(error?: Error): void }>()
  const ask = (name: string, place = {}) =>
    line.run<string>((signal, begin) => {
      const { promise, resolve, reject } = Promise.withResolvers<string>()
      signal?.addEventListener('abort', () => reject(new Error('aborted')))
      atWork.set(name, { begin, end: (error) => (error ? reject(error) : resolve(name)) })
      return promise.finally(() => atWork.delete(name))
    }, place)
  const ofAgent = (name: string) => inBackground(() => ask(name))
  const names = () => [...atWork.keys()]
  const full = new Error('local: Context size has been exceeded.')

  const alone = ofAgent('alone')
  await expect.poll(names).toEqual(['alone'])
  atWork.get('alone')!.end(full)
  await expect(alone).rejects.toBe(full)

  const both = Promise.allSettled([ofAgent('a'), ofAgent('b')])
  await expect.poll(names).toEqual(['a', 'b'])
  for (const { end } of atWork.values()) end(full)
  expect(await both).toMatchObject(Array(2).fill({ reason: expect.any(OutOfRoom) }))

  const first = ofAgent('first')
  const second = ofAgent('second')
  await expect.poll(names).toEqual(['first'])
  atWork.get('first')!.begin()
  const dropped = line.run(async () => 'title', { isAside: true })
  const person = ask('person')
  await expect(first).rejects.toBeInstanceOf(GaveWay)
  await expect(dropped).rejects.toBeInstanceOf(GivenUp)
  await expect.poll(names).toEqual(['person'])
  const otherChat = ask('other chat')
  atWork.get('person')!.begin()
  await new Promise(setImmediate)
  expect(names()).toEqual(['person'])
  atWork.get('person')!.end()
  await person
  await expect.poll(names).toEqual(['other chat'])
  const title = ask('title', { isAside: true })
  atWork.get('other chat')!.end()
  await otherChat
  await expect.poll(names).toEqual(['second'])
  atWork.get('second')!.end()
  await second
  await expect.poll(names).toEqual(['title'])
  const third = ofAgent('third')
  await new Promise(setImmediate)
  expect(names()).toEqual(['title'])
  atWork.get('title')!.end()
  await title
  await expect.poll(names).toEqual(['third'])
  atWork.get('third')!.end()
  await third

  line.forgetRoom()
  const again = [ofAgent('c'), ofAgent('d')]
  await expect.poll(names).toEqual(['c', 'd'])
  for (const { end } of atWork.values()) end()
  await Promise.all(again)
})
