/** An update feed is a folder on a web server: `latest.json`, and beside it the archive that it names. */
import { hash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { safeJson } from '../../common/json.ts'
import { faultOf, is, type TypeOf } from '../../common/shape.ts'
import { THIS_PC } from '../../core/system/own-address.ts'
import { isVersion } from '../../scripts/versions.mjs'

/** Bytes and milliseconds. */
const DESCRIPTION = { limit: 64 * 1024, patience: 30_000 }
const ARCHIVE = { limit: 100 * 1024 * 1024, patience: 15 * 60_000 }
const MAX_REDIRECTS = 5

const matching = (words: string, pattern: RegExp) =>
  is.kind<string>(words, (value) => typeof value === 'string' && pattern.test(value))

const RELEASE = is.record({
  version: is.required(is.kind<string>('three numbers, such as 1.2.0', isVersion)),
  file: is.required(matching('the name of a file beside it', /^\w[\w.-]*$/)),
  sha256: is.required(matching('64 hexadecimal digits', /^[0-9a-f]{64}$/)),
})

export type Release = TypeOf<typeof RELEASE>

/** The address in `update-feed.json`. The file is placed by hand, so a broken one stays where it is. */
export function feedOverride(dataDir: string): string | undefined {
  try {
    const { url } = JSON.parse(readFileSync(join(dataDir, 'update-feed.json'), 'utf8').trim())
    return url && typeof url === 'string' ? url : undefined
  } catch {
    return undefined
  }
}

export async function latestRelease(feed: string): Promise<Release> {
  const description = safeJson(String(await fetchFrom(feed, 'latest.json', DESCRIPTION)), null)
  const fault = faultOf(RELEASE, description)
  if (fault) throw new Error(`The feed's latest.json describes no release: ${fault}`)
  return description as unknown as Release
}

/** The archive, only when it is the one that the description promised. */
export async function download(
  feed: string,
  { file, sha256 }: Release,
  progress: (percent: number) => void,
): Promise<Buffer> {
  const archive = await fetchFrom(feed, file, ARCHIVE, progress)
  if (hash('sha256', archive) !== sha256) throw new Error(`${file} does not match its checksum.`)
  return archive
}

async function fetchFrom(
  feed: string,
  name: string,
  { limit, patience }: typeof ARCHIVE,
  progress?: (percent: number) => void,
): Promise<Buffer> {
  const url = URL.parse(name, feed.replace(/\/*$/, '/'))
  if (!url) throw new Error(`The update feed is no valid address: ${feed}`)
  const response = await fetchSafely(url, AbortSignal.timeout(patience))
  if (!response.ok) throw new Error(`The update feed answered ${response.status} for ${name}.`)

  const whole = Number(response.headers.get('content-length'))
  const pieces: Uint8Array[] = []
  let size = 0
  try {
    for await (const piece of response.body ?? []) {
      size += piece.length
      if (size > limit) break
      pieces.push(piece)
      if (whole) progress?.(Math.min(100, Math.round((size / whole) * 100)))
    }
  } catch (cause) {
    throw new Error(`The download of ${name} broke off after ${size} bytes.`, { cause })
  }
  if (size > limit) throw new Error(`${name} is too large.`)
  return Buffer.concat(pieces)
}

/** Releases bear no signature: whoever could answer in the feed's place would choose the next program. */
async function fetchSafely(url: URL, signal: AbortSignal, redirects = 0): Promise<Response> {
  const isSafe = url.protocol === 'https:' || (url.protocol === 'http:' && THIS_PC.includes(url.hostname))
  if (!isSafe) throw new Error(`Updates come only over https or from this PC, not from ${url.origin}.`)
  const headers = { 'cache-control': 'no-cache', 'accept-encoding': 'identity' }
  const response = await fetch(url, { headers, redirect: 'manual', signal })
  const next = response.headers.get('location')
  if (response.ok || !next || redirects === MAX_REDIRECTS) return response
  await response.body?.cancel()
  return fetchSafely(new URL(next, url), signal, redirects + 1)
}
