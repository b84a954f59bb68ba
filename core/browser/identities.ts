import { randomBytes } from 'node:crypto'
import type { App } from '../../common/app.ts'
import {
  type BrowserIdentity,
  type IdentityProfile,
  identityProfileFields,
  ME,
  NOBODY,
  type TabIdentity,
} from '../../common/browser.ts'
import { StatusError } from '../../common/errors.ts'
import { isId, uid } from '../../common/ids.ts'
import { maySee } from '../../common/owners.ts'
import { isRecord, recordOf } from '../../common/records.ts'
import { is } from '../../common/shape.ts'
import { type DataFile, listFile } from '../store/data-file.ts'

interface IdentityInput {
  id?: string | null
  name?: string
  /** The fields that change; a blank one is emptied. */
  profile?: Record<string, unknown> | null
  owner?: string | null
}

const STORED = { id: is.required(is.plain), name: is.required(is.plain) }

const isBuiltIn = (id: unknown) => id === ME.id || id === NOBODY.id
const isNamed = (name: string) => (identity: TabIdentity) =>
  identity.name.toLowerCase() === name.toLowerCase()

/** Whom the browser can sign in as: a jar of cookies for each, and what forms ask about them. */
export class Identities {
  #app: App
  #file: DataFile<object[]>
  #saved: BrowserIdentity[]
  #builtIn = [ME, { ...NOBODY, partition: `nobody-${randomBytes(6).toString('hex')}` }].map((identity) => ({
    ...identityOf({ ...identity }),
    builtin: true,
  }))

  constructor(app: App) {
    this.#app = app
    this.#file = listFile(app.store, 'identities.json', STORED, { wrappedIn: ['identities'] })
    this.#saved = this.#file
      .read()
      .filter(isRecord)
      .filter(({ id, name }) => id && name && !isBuiltIn(id))
      .map(identityOf)
  }

  list({ owner }: { owner?: string | null } = {}): BrowserIdentity[] {
    return structuredClone([...this.#builtIn, ...this.#saved.filter((identity) => maySee(identity, owner))])
  }

  /** Without a name, the person's own. */
  get(idOrName?: string | null): BrowserIdentity | undefined {
    const wanted = idOrName?.trim() || ME.id
    const builtIn = this.#builtIn.find((one) => one.id === wanted.toLowerCase() || isNamed(wanted)(one))
    return structuredClone(builtIn ?? this.#find(wanted))
  }

  /** Without an id it is a new one, also when the name is taken. An unknown id means the one of that name. */
  save({ id, name: given = '', profile, owner }: IdentityInput): BrowserIdentity {
    const name = given.trim()
    if (!name) throw new StatusError(400, 'Give this identity a name.')
    if (isBuiltIn(id)) throw new StatusError(400, 'That identity already exists.')
    const known = id ? this.#find(id, name) : undefined
    // An identity with any other id could never be removed: no route takes it.
    if (id && !known && !isId(id)) throw new StatusError(400, 'An id may hold only letters, digits, - and _.')
    const identity = identityOf({
      ...(known ?? { id: id || uid(), createdAt: Date.now() }),
      name,
      profile: { ...known?.profile, ...profile },
      ...(owner !== undefined && { owner }),
    })
    this.#keep(known ? this.#saved.with(this.#saved.indexOf(known), identity) : [...this.#saved, identity])
    return structuredClone(identity)
  }

  /** By its id alone, with its tabs and its cookies. Gives whether there was one. */
  async remove(id: string): Promise<boolean> {
    const identity = this.#saved.find((saved) => saved.id === id)
    if (!identity) return false
    this.#keep(this.#saved.filter((saved) => saved !== identity))
    await clearStorage(this.#app, identity).catch((error) =>
      console.error(`The sign-ins of "${identity.name}" could not be removed:`, error),
    )
    return true
  }

  #find = (id: string, name = id) =>
    this.#saved.find((saved) => saved.id === id) ?? this.#saved.find(isNamed(name))

  #keep(saved: BrowserIdentity[]): void {
    this.#file.write(saved)
    this.#saved = saved
  }
}

async function clearStorage({ bridge: { browser } }: App, { id, partition }: TabIdentity): Promise<void> {
  if (!browser) return
  // A tab that stayed would open its page again, and fill the jar anew.
  for (const session of browser.sessions()) if (session.identityId === id) browser.closeTab(session.id)
  await browser.clearIdentity(partition)
}

/** Has every field, whatever was given. */
const identityOf = ({
  id,
  name,
  partition,
  profile,
  owner,
  createdAt,
}: Record<string, unknown>): BrowserIdentity => ({
  id: String(id),
  name: String(name),
  partition: String(partition || `persist:daduv-id-${id}`),
  profile: profileOf(recordOf(profile)),
  owner: owner ? String(owner) : null,
  createdAt: Number(createdAt) || 0,
  builtin: false,
})

function profileOf(given: Record<string, unknown>): IdentityProfile {
  const fields = identityProfileFields.map(({ key }) => {
    const text = String(given[key] ?? '')
    return [key, text.trim() && text]
  })
  return Object.fromEntries(fields)
}
