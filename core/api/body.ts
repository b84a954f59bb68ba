import type { IncomingMessage } from 'node:http'

const MB = 1024 * 1024
export const JSON_LIMIT = 20 * MB
export const UPLOAD_LIMIT = 400 * MB

const tooLarge = (limit: number) =>
  new Error(
    limit === UPLOAD_LIMIT ? 'Upload is larger than 400 MB' : `Request is larger than ${limit / MB} MB`,
  )

/**
 * Passes the body on piece by piece; waits while `take` does.
 * A body that is refused halfway is read off and dropped: the browser takes no answer before it has sent all.
 */
export async function eachChunk(
  req: IncomingMessage,
  limit: number,
  take: (chunk: Buffer) => Promise<unknown> | unknown,
): Promise<void> {
  let size = 0
  try {
    for await (const chunk of req.iterator({ destroyOnReturn: false })) {
      size += chunk.length
      if (size > limit) throw tooLarge(limit)
      await take(chunk)
    }
  } catch (error) {
    req.resume()
    throw error
  }
}

export async function readBody(req: IncomingMessage, limit = UPLOAD_LIMIT): Promise<Buffer> {
  const chunks: Buffer[] = []
  await eachChunk(req, limit, (chunk) => chunks.push(chunk))
  return Buffer.concat(chunks)
}

export async function json(req: IncomingMessage): Promise<any> {
  const body = await readBody(req, JSON_LIMIT)
  return (body.length && JSON.parse(body.toString())) || {}
}
