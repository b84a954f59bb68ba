import { expect, test } from 'vitest'
import { start } from '../start.ts'
import { openChat, see } from './window.ts'

const ANSWER = `${'Words, **bold** words and [a link](https://example.org/).\n\n'.repeat(150)}| a | b |\n|---|---|\n| 1 | 2 |\n\nThe end.`

/** What breaks it is `:has()` in the condition of a common element, as in `.a:has(…) > *` or `:not(:has(…)) > .icon-button`. */
test('an element that comes anywhere does not make the engine look at the whole window again', async () => {
  await using bench = await start()
  bench.model.reply(ANSWER)
  const chat = await bench.post('/api/chats')
  await bench.ask(chat.id, 'Tell me')
  const page = await openChat(bench, chat)
  await see(page, 'The end.')

  await page.tracing.start({ categories: ['devtools.timeline', 'blink.user_timing'] })
  await page.evaluate(() => {
    performance.mark('insertion')
    const [last] = [...document.querySelectorAll('.reply p')].slice(-1)
    last.parentElement!.append(document.createElement('div'))
    void document.body.offsetHeight
    performance.mark('done')
  })
  const { traceEvents } = JSON.parse(new TextDecoder().decode(await page.tracing.stop()))
  interface TraceEvent {
    name: string
    ts: number
    args: { elementCount?: number }
  }
  const timeOf = (mark: string) => traceEvents.find(({ name }: TraceEvent) => name === mark).ts
  const looked = traceEvents
    .filter(({ ts }: TraceEvent) => ts > timeOf('insertion') && ts < timeOf('done'))
    .flatMap(({ args }: TraceEvent) => args.elementCount ?? [])
  expect(Math.max(...looked)).toBeLessThan(50)
})
