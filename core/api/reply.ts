import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import { notFound, StatusError } from '../../common/errors.ts'

/** One type alone: of several, a browser takes the last, which may be a page. */
const PLAYED = /^(audio|video)\/[^,]+$/
/**
 * A player that has enough keeps its connection open for many seconds, and a browser opens six to one
 * address: six players would shut everything else out. In pieces, each connection is free again at once.
 */
const PLAYED_AT_ONCE = 2 * 1024 * 1024

interface FileContent {
  /** The path on this PC. */
  file: string
  type: string
  /** The file name that the browser shows. */
  name: string
  /** Headers that win over the usual ones. */
  headers?: Record<string, string>
}

interface RawContent {
  raw: string | Uint8Array
  type: string
  headers?: Record<string, string>
}

/** A result that is not sent as JSON. It is a kind of its own, so that no record can be taken for one. */
class Content {
  content: FileContent | RawContent

  constructor(content: FileContent | RawContent) {
    this.content = content
  }
}

/** What a route returns to answer with a file. */
export const fileReply = (content: FileContent) => new Content(content)

/** What a route returns to answer with text or bytes. */
export const rawReply = (content: RawContent) => new Content(content)

export function send(res: ServerResponse, status: number, body: unknown, type = 'application/json'): void {
  res.writeHead(status, { 'Content-Type': type, 'Cache-Control': 'no-store' })
  res.end(type === 'application/json' ? JSON.stringify(body) : body)
}

/**
 * Nothing that a model or a stranger wrote may run with the rights of this origin, so every reply under
 * `/api/` is shut in, whichever route sends it. A route that knows better names a policy of its own.
 */
export function shutIn(res: ServerResponse): void {
  res.setHeader('X-Content-Type-Options', 'nosniff')
  res.setHeader('Content-Security-Policy', 'sandbox')
}

/** Sends what a route returned: a file, text or bytes, else JSON. */
export async function reply(req: IncomingMessage, res: ServerResponse, result: unknown): Promise<void> {
  if (!(result instanceof Content)) return send(res, 200, result ?? {})
  const { content } = result
  return 'file' in content ? sendFile(req, res, content) : sendRaw(req, res, content)
}

async function sendFile(req: IncomingMessage, res: ServerResponse, reply: FileContent): Promise<void> {
  const { size } = await stat(reply.file).catch(() => {
    throw notFound()
  })
  const range = begin(req, res, size, reply.type, {
    'Content-Disposition': disposition(reply.name),
    'Cache-Control': 'private, max-age=3600',
    ...reply.headers,
  })
  if (range) await stream(res, reply.file, range)
}

function sendRaw(req: IncomingMessage, res: ServerResponse, { raw, type, headers }: RawContent): void {
  const bytes = typeof raw === 'string' ? Buffer.from(raw) : raw
  const range = begin(req, res, bytes.length, type, { 'Cache-Control': 'no-store', ...headers })
  if (range) res.end(bytes.subarray(range.start, range.end + 1))
}

/** Ends the file as soon as the client has gone. */
export async function stream(
  res: ServerResponse,
  file: string,
  range?: { start: number; end: number },
): Promise<void> {
  if (range && range.end < range.start) return void res.end()
  try {
    await pipeline(createReadStream(file, range), res)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ERR_STREAM_PREMATURE_CLOSE') throw error
  }
}

/** Writes the head and returns which bytes to send; none when that was the whole reply. */
function begin(
  req: IncomingMessage,
  res: ServerResponse,
  size: number,
  type: string,
  headers: Record<string, string>,
): { start: number; end: number } | undefined {
  // A sandboxed player plays nothing.
  if (PLAYED.test(type)) res.removeHeader('Content-Security-Policy')
  const range = byteRange(req.headers.range, size, PLAYED.test(type) ? PLAYED_AT_ONCE : size)
  if (range === 'unsatisfiable') {
    res.writeHead(416, { 'Content-Range': `bytes */${size}` }).end()
    return
  }
  const { start, end } = range ?? { start: 0, end: size - 1 }
  res.writeHead(range ? 206 : 200, {
    'Content-Type': type,
    'Content-Length': end - start + 1,
    'Accept-Ranges': 'bytes',
    ...(range && { 'Content-Range': `bytes ${start}-${end}/${size}` }),
    ...headers,
  })
  return { start, end }
}

/** One range as players ask for it; any other header means the whole. */
function byteRange(header: string | undefined, size: number, longest: number) {
  const match = header?.match(/^bytes=(\d*)-(\d*)$/)
  if (!match || (!match[1] && !match[2])) return
  const [, first, last] = match
  const start = first ? Number(first) : Math.max(0, size - Number(last))
  const wanted = first && last ? Number(last) : size - 1
  const end = Math.min(wanted, size - 1, start + longest - 1)
  return start > end ? ('unsatisfiable' as const) : { start, end }
}

/** `filename*` is for browsers that take `filename` to the letter. */
export function disposition(name: string, use: 'inline' | 'attachment' = 'inline'): string {
  const encoded = encodeURIComponent(name)
  return `${use}; filename="${encoded}"; filename*=UTF-8''${encoded.replace(/['()*]/g, escapeCharacter)}`
}

const escapeCharacter = (character: string) => `%${character.charCodeAt(0).toString(16).toUpperCase()}`

export const errorStatus = (error: unknown) => (error instanceof StatusError ? error.status : 500)
