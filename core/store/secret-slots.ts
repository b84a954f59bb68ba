import type { App } from '../../common/app.ts'
import { StatusError } from '../../common/errors.ts'
import type { LocalServer } from '../../common/models/models.ts'
import type { WebUser } from '../../common/state.ts'

/** The keys that every caller may set; any other slot is written by the feature that owns it. */
export const SETTINGS_SECRETS = ['openrouterKey', 'cloudflareToken', 'githubToken', 'braveKey']

const SERVER_KEY = /^serverKey:([a-z0-9-]+)$/i

/** Whether `name` may be set from outside; the command line has neither an application nor a web user. */
export function settingsSecretAllowed(app: App | undefined, name: string, who?: WebUser): boolean {
  if (SETTINGS_SECRETS.includes(name)) return true
  if (app?.tenant) return false
  if (name === 'webSecret') return !who
  return SERVER_KEY.test(name) && !who?.scoped
}

/** The slot that an allowed name means: a server's key is read under the server's id as the settings spell it. */
export function secretSlot(name: string, servers: LocalServer[]): string {
  const id = SERVER_KEY.exec(name)?.[1]
  if (!id) return name
  const server = servers.find((server) => server.id.toLowerCase() === id.toLowerCase())
  return `serverKey:${server?.id ?? id}`
}

/** Services take keys in a header, which holds nothing else. */
const SENDABLE = /^[ -~]*$/

export function assertSendable(name: string, value: string): void {
  if (name === 'webSecret' || SENDABLE.test(value)) return
  throw new StatusError(400, 'This is not a key: it has characters that no key has. Copy it once more.')
}
