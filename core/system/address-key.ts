import { createHmac, hash, randomBytes, timingSafeEqual } from 'node:crypto'

const secret = randomBytes(32)

const digest = (path: string) => createHmac('sha256', secret).update(path).digest()

/**
 * Opens one address to GET requests without the launch token, until the program ends. Whatever leaves the
 * program (a file shown in the system's browser, the frame of a site) carries this in place of the token.
 */
export const addressKey = (path: string) => digest(path).toString('base64url')

const SITE = /^(\/api\/sites\/([\w-]+)\/preview)\/([\w-]+)\//
export const isFileAddress = (url: URL) => /^\/api\/files\/[\w-]+$/.test(url.pathname)

/** By this the interface itself reads stored files, in addresses where the launch token must not stand. */
export const hasFileKey = (url: URL, token: string) =>
  isFileAddress(url) && url.searchParams.get('key') === hash('sha256', token)

/** The address of a stored file with its key in place of the launch token. */
export function keyedAddress(url: URL): URL {
  const address = new URL(url)
  address.searchParams.delete('t')
  address.searchParams.set('key', addressKey(url.pathname))
  return address
}

/** Whether the address carries the key that belongs to it. */
export function hasAddressKey(url: URL): boolean {
  return isFileAddress(url) ? fits(url.pathname, url.searchParams.get('key') ?? '') : !!keyedSite(url)
}

/** The id of the site whose preview the address opens by its key. */
export function keyedSite(url: URL): string | undefined {
  const [, path, id, key] = SITE.exec(url.pathname) ?? []
  return id && fits(path, key) ? id : undefined
}

function fits(path: string, key: string): boolean {
  const given = Buffer.from(key, 'base64url')
  const right = digest(path)
  return given.length === right.length && timingSafeEqual(given, right)
}
