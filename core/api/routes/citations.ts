import { errorText } from '../../../common/errors.ts'
import { is } from '../../../common/shape.ts'
import { guardedFetch } from '../../system/guarded-fetch.ts'
import { readInWorker } from '../../system/reader.ts'
import { decoderFor } from '../../web/decode.ts'
import { PAGE_EXCERPT } from '../../web/reader-tasks.ts'
import type { Routes } from '../route.ts'

const TIMEOUT_MS = 20_000
const MAX_PAGE = 2 * 1024 * 1024
const MAX_SNIPPET = 2000
const MAX_ERROR = 500
const HEADERS = { 'User-Agent': 'Mozilla/5.0', Accept: 'text/html,text/plain,*/*' }

export function registerCitationRoutes({ open }: Routes): void {
  // A page that cannot be had is an answer, not a failure.
  open('POST', '/api/citations/refetch', { url: is.plain }, async ({ body }) => {
    try {
      return { ok: true, ...(await fetchExcerpt(readAddress(body.url))), seenAt: Date.now() }
    } catch (error) {
      return { ok: false, error: errorText(error).slice(0, MAX_ERROR) }
    }
  })
}

function readAddress(value: unknown): string {
  const text = String(value ?? '').trim()
  if (!text) throw new Error('url is required')
  if (!URL.canParse(text)) throw new Error('Not a valid address')
  return text
}

async function fetchExcerpt(url: string): Promise<{ title: string; snippet: string }> {
  const response = await guardedFetch(url, { headers: HEADERS, signal: AbortSignal.timeout(TIMEOUT_MS) })
  if (!response.ok) {
    await response.body?.cancel()
    throw new Error(`Fetch answered HTTP ${response.status}`)
  }
  const text = await firstText(response)
  if (!response.headers.get('content-type')?.includes('html')) {
    return { title: '', snippet: text.slice(0, MAX_SNIPPET) }
  }
  return readInWorker(PAGE_EXCERPT, text)
}

/** As much of the body as an excerpt can need. */
async function firstText(response: Response): Promise<string> {
  let decoder: TextDecoder | undefined
  let text = ''
  for await (const chunk of response.body ?? []) {
    decoder ??= decoderFor(chunk, response.headers.get('content-type') ?? '')
    text += decoder.decode(chunk, { stream: true })
    if (text.length >= MAX_PAGE) break
  }
  return text
}
