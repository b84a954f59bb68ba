import type { App } from '../../common/app.ts'
import { isRecord } from '../../common/records.ts'
import { HIDDEN } from '../../common/secrets.ts'

/** A shorter key may well be an ordinary word. */
const SHORTEST = 16
/** What keys are called. Of a secret that is saved as a record, such as a sign-in, these fields are the keys. */
export const KEY_NAME = /(token|secret|key|pass(word)?|auth(orization)?|cookie|credentials?|(?<![a-z])pat)$/i
/** A field of any name may hold an address with a password. */
const PASSWORD = /:\/\/[^\s:/@]*:([^\s/]+)@/g
/** The user name of a saved login is mostly the person's e-mail address, which tools must be able to read. */
const USER_NAME = /^vault:.*_USERNAME$/

/**
 * A text or record without the launch token and the saved keys. Tool results and error texts pass through
 * here: a tool can read them in a file or a log, and neither a model nor a chat may learn them.
 */
export function hideSecrets<T>(app: App, value: T): T {
  // The longest first: one may hold another.
  const secrets = secretsOf(app)
    .filter((secret) => secret?.length >= SHORTEST)
    .sort((one, other) => other.length - one.length)
  const hide = (item: unknown): unknown => {
    if (typeof item === 'string') return secrets.reduce((text, key) => text.replaceAll(key, HIDDEN), item)
    if (Array.isArray(item)) return item.map(hide)
    if (!isRecord(item) || Object.getPrototypeOf(item) !== Object.prototype) return item
    return Object.fromEntries(Object.entries(item).map(([name, field]) => [name, hide(field)]))
  }
  return hide(value) as T
}

/** Hides secrets in a failure, which is changed in place and so keeps its kind and status. */
export function hideSecretsInError(app: App, error: unknown): unknown {
  if (!(error instanceof Error)) return hideSecrets(app, error)
  if ('shows' in error) error.shows = hideSecrets(app, error.shows)
  return Object.defineProperty(error, 'message', { value: hideSecrets(app, error.message), writable: true })
}

function secretsOf({ token, store, host }: App): string[] {
  const saved = [...store.secrets].flatMap(([slot, secret]) => (USER_NAME.test(slot) ? [] : keysIn(secret)))
  return [token, ...saved, ...(host ? secretsOf(host) : [])]
}

function keysIn(secret: string): string[] {
  const keys = [secret]
  if (!secret.startsWith('{')) return keys
  try {
    JSON.parse(secret, (name, field) => {
      if (typeof field !== 'string') return field
      if (KEY_NAME.test(name)) keys.push(field.replace(/^(Bearer|Basic) /i, ''))
      keys.push(...field.matchAll(PASSWORD).map(([, password]) => password))
      return field
    })
  } catch {}
  return keys
}
