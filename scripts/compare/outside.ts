/** What the program meets outside: a model that says what it is told to, a search engine, and web pages. */
import { setTimeout as sleep } from 'node:timers/promises'
import { FakeServer, type ReceivedRequest } from '../../test/fakes/http-server.ts'
import { type Answer, ModelServer } from '../../test/fakes/model-server.ts'

type Call = Record<string, object>
/** What a model says next: a text, the call of a tool (`{ add_task: { text: 'Milk' } }`), or several at once. */
export type Reply = string | Call | Call[]

/** What is asked about a scheduled job. */
const WAS_IT_DONE = /Reply with one English word/
const FOUND = `<div class="result"><a class="result__a" href="https://weather.example/today">Weather</a>
  <a class="result__snippet">Rain tomorrow in the north, 14 degrees, and sun in the south.</a></div>`

export class Outside {
  model = new ModelServer()
  web = new FakeServer()
  #scripts = new Map<string, { requests: ReceivedRequest[]; replies: Reply[] }>()
  #pages = new Map<string, string>()

  async open(): Promise<this> {
    await this.model.behaveLike('router').behaveLike('ollama').listen()
    this.model.answer = (call) => answerOf(this.#replyTo(call))
    const show = async ({ path, query, body }: ReceivedRequest, res: import('node:http').ServerResponse) => {
      const isSearch = query.has('q') || String(body).startsWith('q=')
      // `/slow-4000` answers after four seconds.
      await sleep(Number(/^\/slow-(\d+)/.exec(path)?.[1] ?? 0))
      const page = isSearch ? FOUND : this.#pages.get(path)
      res
        .writeHead(page ? 200 : 404, { 'content-type': 'text/html; charset=utf-8' })
        .end(page ?? 'Nothing here')
    }
    await this.web.on('GET ', show).on('POST ', show).listen()
    return this
  }

  /** From now on, a message with these words gets these replies. Returns the requests that take them. */
  script(says: string, replies: Reply[]): ReceivedRequest[] {
    const requests: ReceivedRequest[] = []
    this.#scripts.set(says, { requests, replies: [...replies] })
    return requests
  }

  /** Gives the address of a page with this title. */
  page(title: string, html: string): string {
    const path = `/${title.replace(/\W+/g, '-')}`
    this.#pages.set(path, `<!doctype html><title>${title}</title>${html}`)
    return this.web.origin + path
  }

  /** The next reply to the newest message that a script knows. */
  #replyTo(call: ReceivedRequest): Reply {
    const { messages } = call.body
    if ([messages[0], messages.at(-1)].some((one) => WAS_IT_DONE.test(JSON.stringify(one))))
      return 'The task is done.'
    for (const { role, content } of messages.toReversed()) {
      if (role !== 'user') continue
      const text =
        typeof content === 'string' ? content : content.map((part: any) => part.text ?? '').join('\n')
      const known = [...this.#scripts.keys()].filter((says) => text.includes(says))
      const script = this.#scripts.get(known.sort((a, b) => b.length - a.length)[0])
      if (!script) continue
      script.requests.push(call)
      return script.replies.shift() ?? 'Done.'
    }
    return 'Fine.'
  }

  async close(): Promise<void> {
    await Promise.all([this.model.close(), this.web.close()])
  }
}

function answerOf(reply: Reply): Answer {
  if (typeof reply === 'string') return { text: reply }
  const calls = [reply].flat().flatMap((call) => Object.entries(call))
  return { tools: calls.map(([name, args]) => ({ name, args: args as Record<string, unknown> })) }
}
