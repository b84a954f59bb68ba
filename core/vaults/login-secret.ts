import type { App } from '../../common/app.ts'
import { StatusError } from '../../common/errors.ts'
import { isSameText, ofService, type StoredLogin } from './stored-logins.ts'
import { isVaultName, vaultGet } from './values.ts'

const USERNAME = /:username$/i

/** Whether a reference names a user name, also by the name under which a login keeps it. */
export const isForUsername = (reference: string): boolean => /[:_]username$/i.test(reference.trim())

export const noCredential = (reference: string) =>
  new StatusError(404, `No credential found for "${reference}".`)

/** The password that a reference names among these logins, or with ":username" the user name. */
export async function loginSecret(app: App, ordered: StoredLogin[], reference: string): Promise<string> {
  const login = findLogin(ordered, reference)
  if (!login) throw noCredential(reference)
  const wanted = USERNAME.test(reference.trim()) ? 'username' : 'password'
  if (wanted === 'username' && login.username) return login.username
  const name = login[`${wanted}Key`]
  // Old files hold the value in the place of its name.
  const value = (await vaultGet(app, name)) || (isVaultName(name) ? '' : name)
  if (value) return value
  throw new Error(
    wanted === 'password' && name
      ? `The password of "${login.label}" is saved, but cannot be read on this PC. The person can enter it anew under Apps & logins.`
      : `No ${wanted} saved for "${login.label}".`,
  )
}

/** By id, by "service/label", or the default of a service. */
export function findLogin<Login extends Pick<StoredLogin, 'id' | 'service' | 'label'>>(
  ordered: Login[],
  reference: string,
): Login | undefined {
  const wanted = reference
    .trim()
    .replace(USERNAME, '')
    .replace(/^cred:/i, '')
    .trim()
  const byId = ordered.find(({ id }) => id === wanted) ?? ordered.find(({ id }) => isSameText(id, wanted))
  if (byId) return byId
  const [service, ...rest] = wanted.split('/')
  const logins = ofService(ordered, service.trim())
  return rest.length ? logins.find(({ label }) => isSameText(label, rest.join('/').trim())) : logins[0]
}
