import type { IncomingMessage } from 'node:http'
import { finished } from 'node:stream/promises'
import { StatusError } from '../../common/errors.ts'
import { isRecord } from '../../common/records.ts'
import { isTooDeep, MAX_DEPTH } from '../../common/shape.ts'

const MB = 1024 * 1024
const JSON_LIMIT = 20 * MB
export const UPLOAD_LIMIT = 400 * MB
/** Milliseconds. */
const READ_OFF = 10_000

const tooLarge = (limit: number) =>
  new Error(
    limit === UPLOAD_LIMIT ? 'Upload is larger than 400 MB' : `Request is larger than ${limit / MB} MB`,
  )

/** Passes the body on piece by piece; waits while `take` does. */
export async function eachChunk(
  req: IncomingMessage,
  limit: number,
  take: (chunk: Buffer) => Promise<unknown> | unknown,
): Promise<void> {
  let size = 0
  for await (const chunk of req.iterator({ destroyOnReturn: false })) {
    size += chunk.length
    if (size > limit) throw tooLarge(limit)
    await take(chunk)
  }
}

/**
 * Drops what still arrives of a request that is refused, for a while before the answer: a browser takes none until it
 * has sent all, and a proxy whose connection ends meanwhile loses it.
 */
export async function readOff(req: IncomingMessage): Promise<void> {
  await finished(req.resume(), { signal: AbortSignal.timeout(READ_OFF) }).catch(() => {})
}

export async function readBody(req: IncomingMessage, limit = UPLOAD_LIMIT): Promise<Buffer> {
  const chunks: Buffer[] = []
  await eachChunk(req, limit, (chunk) => chunks.push(chunk))
  return Buffer.concat(chunks)
}

/** The body of every route is a record; none counts as an empty one. */
export async function json(req: IncomingMessage): Promise<Record<string, any>> {
  const bytes = await readBody(req, JSON_LIMIT)
  const body: unknown = (bytes.length ? JSON.parse(bytes.toString()) : null) ?? {}
  if (!isRecord(body)) throw new StatusError(400, 'The body must be a JSON object.')
  if (isTooDeep(body)) throw new StatusError(400, `The body is nested more than ${MAX_DEPTH} levels deep.`)
  return body
}
