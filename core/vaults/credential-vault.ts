import type { App } from '../../common/app.ts'
import {
  type CredentialEntry,
  type CredentialForm,
  type CredentialGroup,
  GENERAL_SERVICE,
  type LoginRecord,
  MAX_PASSWORD,
  PASSWORD_TOO_LONG,
} from '../../common/credentials.ts'
import { Limiter } from '../../common/limits.ts'
import { maySee } from '../../common/owners.ts'
import { loginSecret, noCredential } from './login-secret.ts'
import {
  fromRecord,
  inOrder,
  isSameText,
  type LoginFile,
  loadLogins,
  loginFile,
  nextOrder,
  ofService,
  publicLogin,
  type StoredLogin,
  storedLogin,
} from './stored-logins.ts'
import { freeId, hasValue, isVaultName, slugOf, vaultDelete, vaultPut } from './values.ts'

/** `site` stands in for `url`. */
type CredentialInput = Partial<CredentialForm> & { site?: string; owner?: string | null }

interface Scope {
  /** A web user sees only their own logins; without one, everybody's are seen. */
  owner?: string | null
}

/** The person's logins for websites, grouped by service. Only `secret` gives a password out. */
export class CredentialVault {
  #app: App
  #file: LoginFile
  #logins: StoredLogin[]
  /** A change waits for the encryption of its values; two at once could take the same id. */
  #turns = new Limiter(1)

  constructor(app: App) {
    this.#app = app
    this.#file = loginFile(app.store)
    this.#logins = loadLogins(app.store, this.#file)
  }

  list({ owner }: Scope = {}): CredentialGroup[] {
    return [...Map.groupBy(this.#seenBy(owner), ({ service }) => service.toLowerCase())]
      .sort(([one], [other]) => one.localeCompare(other))
      .map(([, logins]) => ({
        service: logins[0].service,
        entries: logins.map((login, place) => this.#view(login, place === 0)),
      }))
  }

  get(id: string): CredentialEntry | null {
    const login = this.#find(id)
    return login ? this.#shown(login) : null
  }

  /** The value goes to the caller alone: into no message, event or log. */
  secret(reference: string, { owner }: Scope = {}): Promise<string> {
    return loginSecret(this.#app, this.#seenBy(owner), reference)
  }

  add(input: CredentialInput): Promise<CredentialEntry> {
    return this.#turns.run(() => {
      const service = input.service?.trim() || GENERAL_SERVICE
      const stem = `CRED_${slugOf(`${service}_${input.label}`) || 'ENTRY'}`
      const id = freeId(this.#app, stem, this.#find)
      const blank = storedLogin({ id, service, order: nextOrder(this.#logins, service) })
      return this.#change(blank, { ...input, label: input.label ?? '' })
    })
  }

  /** Changes the fields that are given. An empty password keeps the saved one. */
  update(id: string, patch: CredentialInput): Promise<CredentialEntry> {
    return this.#turns.run(() => {
      const login = this.#find(id)
      if (!login) throw noCredential(id)
      return this.#change(login, patch)
    })
  }

  /** Enters a login whose values are stored already. One that is known keeps its place, and the person's notes. */
  adopt(record: LoginRecord): Promise<CredentialEntry> {
    return this.#turns.run(() => {
      const login = fromRecord(this.#app.store, record, this.#logins)
      const known = this.#find(record.id)
      if (!known) return this.#keep(login)
      const { identity, notes, owner } = known
      const { order } = isSameText(known.service, login.service) ? known : login
      return this.#keep({ ...login, identity, notes, owner, order })
    })
  }

  /** Deletes a login with its values. Gives whether there was one. */
  remove(id: string): Promise<boolean> {
    return this.#turns.run(async () => {
      const login = this.#find(id)
      if (!login) return false
      this.#save(this.#logins.filter((other) => other !== login))
      for (const name of [login.passwordKey, login.usernameKey]) await vaultDelete(this.#app, name)
      return true
    })
  }

  /** Changes places with the next login of the same service and owner, if there is one. */
  move(id: string, dir: unknown): Promise<CredentialEntry | null> {
    return this.#turns.run(() => {
      if (dir !== 'up' && dir !== 'down') throw new Error("Move direction must be 'up' or 'down'.")
      const login = this.#find(id)
      if (!login) return null
      const group = ofService(inOrder(this.#logins), login.service).filter(
        ({ owner }) => owner === login.owner,
      )
      const next = group[group.indexOf(login) + (dir === 'up' ? -1 : 1)]
      if (!next) return this.#shown(login)
      return this.#keep({ ...login, order: next.order }, { ...next, order: login.order })
    })
  }

  #find = (id: string) => this.#logins.find((login) => login.id === id)
  #seenBy = (owner?: string | null) => inOrder(this.#logins.filter((login) => maySee(login, owner)))
  #shown = (login: StoredLogin) =>
    this.#view(login, ofService(this.#seenBy(login.owner), login.service)[0] === login)

  #view(login: StoredLogin, isDefault: boolean): CredentialEntry {
    const entry = publicLogin(login, isDefault)
    const isLost = entry.hasPassword && !hasValue(this.#app, login.passwordKey)
    return isLost ? { ...entry, hasPassword: false, isPasswordLost: true } : entry
  }

  /** When a value cannot be stored, the login stays as it was. */
  async #change(login: StoredLogin, patch: CredentialInput): Promise<CredentialEntry> {
    const { label = login.label, identity = login.identity, notes = login.notes, owner = login.owner } = patch
    if (!label.trim()) throw new Error('Give the credential a name (label is required).')
    if (patch.password && patch.password.length > MAX_PASSWORD) throw new Error(PASSWORD_TOO_LONG)
    const service = patch.service?.trim()
    const isMoved = service && !isSameText(service, login.service)
    return this.#keep(
      storedLogin({
        ...login,
        ...(isMoved && { service, order: nextOrder(this.#logins, service) }),
        ...(await storeValues(this.#app, login, patch)),
        label,
        url: patch.url || (patch.site ?? patch.url ?? login.url),
        identity,
        notes,
        owner,
        updatedAt: Date.now(),
      }),
    )
  }

  /** Adds or replaces these logins, and gives the first. */
  #keep(...changed: StoredLogin[]): CredentialEntry {
    const byId = new Map([...this.#logins, ...changed].map((login) => [login.id, login]))
    this.#save([...byId.values()])
    return this.#shown(changed[0])
  }

  #save(logins: StoredLogin[]): void {
    this.#file.write(logins)
    this.#logins = logins
  }
}

/** The password comes last: after a failure none lies in a vault without its login. */
async function storeValues(app: App, login: StoredLogin, { username: given, password }: CredentialInput) {
  let { usernameKey, passwordKey } = login
  const username = given?.trim()
  if (username) {
    usernameKey ||= `${login.id}_USERNAME`
    await vaultPut(app, usernameKey, username)
  } else if (username === '') await vaultDelete(app, usernameKey)
  if (password) {
    if (!isVaultName(passwordKey)) passwordKey = `${login.id}_PASSWORD`
    await vaultPut(app, passwordKey, password)
  }
  return { username: username ?? login.username, usernameKey, passwordKey }
}
