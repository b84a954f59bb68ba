/** Logins for the platforms that apps post to. Each is an entry of the credential vault too, under the same id. */
import type { App } from '../../common/app.ts'
import type { LoginRecord } from '../../common/credentials.ts'
import { Limiter } from '../../common/limits.ts'
import { freeId, slugOf, vaultDelete, vaultPut } from '../vaults/values.ts'

const MAX_NAME = 60
const MAX_SITE = 200

/** A save waits for the encryption of its values; two at once could take the same id. */
const turns = new Limiter(1)

type LoginInput = Partial<Pick<LoginRecord, 'label' | 'site' | 'forApp' | 'username' | 'password'>>

export const logins = ({ store }: App): LoginRecord[] => store.settings.logins ?? []

const without = (app: App, id: string) => logins(app).filter((login) => login.id !== id)

/** Takes the values themselves, and gives only their names. The same label again replaces them. */
export function saveLogin(app: App, input: LoginInput): Promise<LoginRecord> {
  return turns.run(async () => {
    const { site = '', forApp = '', username, password } = input
    const label = (input.label ?? '').trim().slice(0, MAX_NAME)
    if (!label) throw new Error('Give the login a name, e.g. "Acme Instagram".')
    if (!password) throw new Error('Enter the password.')

    const isTaken = (id: string) => logins(app).some((login) => login.id === id) || app.credentials?.get(id)
    const known = logins(app).find((login) => login.label === label)
    const id = known?.id ?? freeId(app, `LOGIN_${slugOf(label)}`, isTaken)
    const names = { username: `${id}_USERNAME`, password: `${id}_PASSWORD` }
    // The password comes last: after a failure none lies in a vault without its login.
    if (username) await vaultPut(app, names.username, username)
    const storedIn = await vaultPut(app, names.password, password)
    const record: LoginRecord = {
      id,
      label,
      site: site.slice(0, MAX_SITE),
      forApp: forApp.slice(0, MAX_NAME),
      ...names,
      hasUsername: !!username,
      storedIn,
      updatedAt: Date.now(),
    }
    app.store.saveSettings({ logins: [...without(app, id), record] })
    await app.credentials?.adopt(record)
    return record
  })
}

/** Deletes a login with its values. Gives whether there was one. */
export function deleteLogin(app: App, id: string): Promise<boolean> {
  return turns.run(async () => {
    const login = logins(app).find((login) => login.id === id)
    if (!login) return false
    await app.credentials?.remove(id)
    for (const name of [login.username, login.password]) await vaultDelete(app, name)
    app.store.saveSettings({ logins: without(app, id) })
    return true
  })
}
