import { StatusError } from '../../common/errors.ts'
import type { FileMeta } from '../../common/files.ts'
import { uid } from '../../common/ids.ts'
import { isRecord } from '../../common/records.ts'
import { launchToken } from './launch.ts'

const NO_ANSWER = 'Brennic AI does not answer. Try again in a moment.'
const OFFLINE = 'You are offline. Try again when you are back.'
/** A reload would cost a private chat. */
export const SIGNED_OUT = 'You are signed out. Sign in again in a new tab, then go on here.'
/** What a proxy on the way says with a number alone. */
const REFUSALS: Record<number, string> = {
  413: 'This is larger than your web address lets through. Whoever runs it can allow up to 400 MB.',
  502: NO_ANSWER,
  503: NO_ANSWER,
  504: 'This takes longer than your web address waits. It may still be done: look again in a few minutes before you ask once more.',
}

interface RequestOptions {
  method?: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'
  /** Sent as JSON. */
  body?: unknown
  signal?: AbortSignal
}

/**
 * Asks the local API. Returns the reply, parsed when it is JSON and as text otherwise, or fails with the
 * server's own sentence for the person.
 */
export function api<Reply = any>(url: string, options: RequestOptions = {}): Promise<Reply> {
  const answer = request(url, options)
  lastWords?.push(answer)
  return answer
}

/** The page goes. What it still sends is to arrive. */
let isEnding = false
for (const name of ['pagehide', 'pageshow'])
  globalThis.addEventListener?.(name, () => {
    isEnding = name === 'pagehide'
  })

let lastWords: Promise<unknown>[] | undefined

/** Waits until all that this sends is answered, and what follows from the answers. */
export async function untilAnswered(sendLastWords: () => void): Promise<void> {
  const answers: Promise<unknown>[] = []
  lastWords = answers
  sendLastWords()
  do {
    await Promise.allSettled(answers.splice(0))
    // Whoever waited for them goes on first.
    await new Promise((resolve) => setTimeout(resolve))
  } while (answers.length)
}

/** Has the program do something. Without a body the route finds an empty one. */
export const post = <Reply = any>(
  url: string,
  body?: unknown,
  options: Pick<RequestOptions, 'signal'> = {},
) => api<Reply>(url, { method: 'POST', body, ...options })

async function request(url: string, options: RequestOptions) {
  const response = options.method && !isEnding ? await patiently(url, options) : await exchange(url, options)
  const isJson = response.headers.get('content-type')?.includes('json')
  const reply = isJson ? await response.json() : await response.text()
  if (!response.ok) throw refusal(response.status, reply)
  return reply
}

async function exchange(url: string, { method = 'GET', body, signal }: RequestOptions, prefer?: string) {
  const response = await fetch(url, {
    method,
    headers: {
      ...tokenHeader(),
      ...(body !== undefined && { 'Content-Type': 'application/json' }),
      ...(prefer && { Prefer: prefer }),
    },
    body: body === undefined ? undefined : JSON.stringify(body),
    redirect: 'manual',
    signal,
    keepalive: isEnding,
  }).catch((error) => {
    const isCutOff = !launchToken && navigator.onLine === false
    throw signal?.aborted ? error : new Error(isCutOff ? OFFLINE : NO_ANSWER)
  })
  // The local API sends nobody elsewhere. A web front end does, to its sign-in page, which would pass for a reply.
  if (response.type === 'opaqueredirect') throw new StatusError(401, SIGNED_OUT)
  return response
}

const LATER = 202
/** The replies that this page waits for, each with what tells it to look. */
const looks = new Map<string, PromiseWithResolvers<void>>()

/**
 * A browser opens six connections to one address, for all its windows together, and the click on Allow needs one
 * while cards wait and models write. So what takes its time is fetched once an event says that it is there.
 */
async function patiently(url: string, options: RequestOptions): Promise<Response> {
  const id = uid()
  const listen = () => void looks.set(id, Promise.withResolvers())
  listen()
  options.signal?.addEventListener('abort', () => lookForReply(id))
  try {
    let response = await exchange(url, options, `respond-async; reply=${id}`)
    while (response.status === LATER) {
      await looks.get(id)!.promise
      listen()
      response = await exchange(`/api/replies/${id}`, { signal: options.signal })
    }
    return response
  } finally {
    looks.delete(id)
  }
}

export const lookForReply = (id: string) => looks.get(id)?.resolve()

/** What came while no event did. */
export function lookForReplies(): void {
  for (const id of looks.keys()) lookForReply(id)
}

const tokenHeader = (): Record<string, string> => (launchToken ? { 'x-brennic-token': launchToken } : {})

function refusal(status: number, reply: unknown): StatusError {
  // A front end says in its own way that the person is signed out, often with a single word.
  if (status === 401 && !launchToken) return new StatusError(status, SIGNED_OUT)
  const error = isRecord(reply) && reply.error
  return new StatusError(status, error ? String(error) : (REFUSALS[status] ?? `HTTP ${status}`))
}

/** A connection that died without an end takes nothing more, and does not say so. */
const STALLED_MS = 300_000

export interface UploadOptions {
  /** The file belongs to a private chat and never reaches the disk. */
  private?: boolean
  /** The private chat that the file goes with. */
  chatId?: string | null
  /** Ends the upload. */
  signal?: AbortSignal
}

/** Stores a file; `onProgress` hears which part of it, from 0 to 1, has gone out. */
export function uploadToServer(
  file: File,
  onProgress?: (sent: number) => void,
  options: UploadOptions = {},
): Promise<FileMeta> {
  return new Promise((resolve, reject) => {
    // Only this kind of request tells how much has been sent.
    const upload = new XMLHttpRequest()
    const name = encodeURIComponent(file.name)
    const mime = encodeURIComponent(file.type)
    const place = options.private ? `&private=1&chat=${options.chatId ?? ''}` : ''
    upload.open('POST', `/api/upload?name=${name}&mime=${mime}${place}`)
    for (const [header, value] of Object.entries(tokenHeader())) upload.setRequestHeader(header, value)
    upload.responseType = 'json'
    let stalled: ReturnType<typeof setTimeout>
    upload.upload.onloadstart = upload.upload.onprogress = ({ lengthComputable, loaded, total }) => {
      clearTimeout(stalled)
      stalled = setTimeout(() => upload.abort(), STALLED_MS)
      if (lengthComputable) onProgress?.(loaded / total)
    }
    upload.upload.onloadend = () => clearTimeout(stalled)
    options.signal?.addEventListener('abort', () => upload.abort())
    upload.onerror = upload.onabort = () => reject(new Error('Upload failed'))
    upload.onload = () => {
      // Null for what is no JSON.
      const { status, response: reply } = upload
      if (status >= 300) reject(refusal(status, reply))
      // The request has followed a web front end to its sign-in page.
      else if (!reply) reject(new StatusError(401, SIGNED_OUT))
      else resolve(reply)
    }
    upload.send(file)
  })
}
