export const MAX_PASSWORD = 500
export const PASSWORD_TOO_LONG = `Password must be ${MAX_PASSWORD} characters or fewer.`
/** The service of a login that names none. */
export const GENERAL_SERVICE = 'general'

/** What the person types. A password goes in, and never comes back. */
export interface CredentialForm {
  service: string
  label: string
  url: string
  username: string
  password: string
  /** Whom the browser signs in as with this login; free text. */
  identity: string
  notes: string
}

/** A saved login as everybody outside the vault sees it. */
export interface CredentialEntry extends Omit<CredentialForm, 'password'> {
  id: string
  hasPassword: boolean
  /** A password was saved, and cannot be read on this PC. */
  isPasswordLost?: true
  /** The web user whose login it is; null for the host's. */
  owner: string | null
  /** The login's place in its service, among the logins of all owners. */
  order: number
  isDefault: boolean
  updatedAt: number
}

/** The logins of one service, the default first. */
export interface CredentialGroup {
  service: string
  entries: CredentialEntry[]
}

export type ValuePlace = 'Brenvault' | 'this PC'

/** A login of a platform that an app posts to. `username` and `password` are the names of values in a vault. */
export interface LoginRecord {
  id: string
  label: string
  site: string
  forApp: string
  username: string
  password: string
  hasUsername: boolean
  storedIn: ValuePlace
  updatedAt: number
}
