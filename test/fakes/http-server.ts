import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http'

/**
 * Systems give the ports above these to whoever asks for any, and to each connection that leaves: a server that goes
 * away might find its port taken when it comes back. For the same reason each worker has ports of its own, and takes
 * them in turn.
 */
const FIRST_PORT = 20_000
const PORTS = 300
const WORKERS = 40

const worker = Number(process.env.VITEST_POOL_ID ?? 0) % WORKERS
let turn = Math.floor(Math.random() * PORTS)
const nextPort = () => FIRST_PORT + worker * PORTS + (turn++ % PORTS)

export interface ReceivedRequest {
  method: string
  path: string
  query: URLSearchParams
  headers: IncomingHttpHeaders
  /** The parsed JSON, or the text of anything else. */
  body: any
  bytes: Buffer<ArrayBuffer>
  at: number
  /** The client left before the reply was complete. */
  dropped: boolean
}

/** What a handler returns is sent as JSON; nothing means that it has answered by itself. */
export type Handler = (request: ReceivedRequest, response: ServerResponse) => unknown

/** An outside service on a free port that records every request. */
export class FakeServer {
  origin = ''
  requests: ReceivedRequest[] = []
  /** Requests being answered now, and the most that there ever were at once. */
  open = 0
  mostOpen = 0
  #routes = new Map<string, Handler>()
  #server = createServer((req, res) => {
    this.#handle(req, res).catch((error) => {
      if (!res.headersSent) sendJson(res, 500, { error: { message: String(error) } })
      else res.destroy()
    })
  })

  /** `route` is a method and the end of a path, such as `GET /models`; a later handler replaces an earlier one. */
  on(route: string, handler: Handler): this {
    this.#routes.set(route, handler)
    return this
  }

  /** Without a port of its own it takes a free one. */
  async listen(wanted = 0, host = '127.0.0.1'): Promise<this> {
    const port = wanted || nextPort()
    try {
      await once(this.#server.listen(port, host), 'listening')
    } catch (error) {
      if (wanted) throw error
      return this.listen(wanted, host)
    }
    this.origin = `http://127.0.0.1:${port}`
    return this
  }

  /** Closes the server as its user might, in the middle of an answer too. What it gives back opens it again. */
  async goAway(): Promise<() => Promise<void>> {
    const port = Number(new URL(this.origin).port)
    await this.close()
    return async () => void (await this.listen(port))
  }

  close(): Promise<void> {
    return new Promise((resolve) => {
      this.#server.close(() => resolve())
      this.#server.closeAllConnections()
    })
  }

  async #handle(req: IncomingMessage, res: ServerResponse): Promise<void> {
    const at = Date.now()
    this.mostOpen = Math.max(this.mostOpen, ++this.open)
    let open = true
    const end = () => {
      if (open) this.open--
      open = false
    }
    // A reply has ended once it is sent: by the time it is closed, the client may have sent its next request.
    res.once('finish', end).once('close', end)
    const url = new URL(req.url ?? '/', 'http://fake')
    const request: ReceivedRequest = {
      method: req.method ?? 'GET',
      path: url.pathname,
      query: url.searchParams,
      headers: req.headers,
      ...(await readBody(req)),
      at,
      dropped: false,
    }
    this.requests.push(request)
    res.once('close', () => {
      request.dropped = !res.writableFinished
    })
    const handler = this.#find(request)
    if (!handler)
      return sendJson(res, 404, { error: { message: `No ${request.method} ${request.path} here` } })
    const reply = await handler(request, res)
    if (reply !== undefined) sendJson(res, 200, reply)
  }

  #find({ method, path }: ReceivedRequest): Handler | undefined {
    for (const [route, handler] of this.#routes) {
      const [verb, ending] = route.split(' ')
      if (verb === method && path.endsWith(ending)) return handler
    }
  }
}

export function sendJson(
  res: ServerResponse,
  status: number,
  body: unknown,
  headers: Record<string, string> = {},
): void {
  res.writeHead(status, { 'content-type': 'application/json', ...headers })
  res.end(JSON.stringify(body))
}

async function readBody(req: IncomingMessage): Promise<Pick<ReceivedRequest, 'body' | 'bytes'>> {
  const pieces: Buffer[] = []
  for await (const piece of req) pieces.push(piece)
  const bytes = Buffer.concat(pieces)
  const text = bytes.toString()
  try {
    return { body: JSON.parse(text), bytes }
  } catch {
    return { body: text, bytes }
  }
}
