import { join } from 'node:path'
import { isRecord } from '../../common/records.ts'
import { is } from '../../common/shape.ts'
import type { Crypt } from '../bridge.ts'
import { IS_WIN } from '../system/platform.ts'
import { readData } from './data-file.ts'
import { writeJsonAtomic } from './json.ts'
import { SETTINGS_SECRETS } from './secret-slots.ts'
import type { Store } from './store.ts'

/** As it lies in the file. */
export interface SecretEntry {
  enc?: unknown
  plain?: unknown
  /** The person has heard that it cannot be read. */
  isTold?: boolean
}

/** Slots whose value is lost at the end rather than written in plain text. */
const ENCRYPTED_ONLY = ['webLinkToken']

/** Slots that the interface always hears of. */
const SHOWN = [...SETTINGS_SECRETS, 'hermesKey']
const SERVER_KEY = 'serverKey:'
/** The person's own, beside those of the settings: keys of servers and connectors, and passwords. Others are made anew. */
const PERSONAL = /^(serverKey|mcp|vault):/
const isPersonal = (name: string) => SETTINGS_SECRETS.includes(name) || PERSONAL.test(name)

const OWNER_ONLY = 0o600

const secretsFile = (store: Store) => join(store.dir, 'secrets.json')

export function loadSecrets(store: Store, onWindows = IS_WIN) {
  const content = readData<object>(store, secretsFile(store), is.record({}))
  for (const [name, entry] of Object.entries(content ?? {})) {
    if (!isRecord(entry)) continue
    const value = (store.crypt && entry.enc && decrypt(store.crypt, entry.enc)) || entry.plain
    const isKnown = !!value && typeof value === 'string'
    if (isKnown) store.secrets.set(name, value)
    // A locked keyring may open next time. On Windows, what the storage refuses is lost for good.
    if (entry.enc && !(store.crypt && (isKnown || onWindows))) store.unreadable.set(name, entry)
    if (entry.enc && !isKnown && isPersonal(name)) store.lostSecrets.add(name)
  }
}

/** The lost keys and passwords of which the person has not heard yet. Gives each once: some are never needed again. */
export function takeUntoldSecrets(store: Store): string[] {
  const names = [...store.lostSecrets].filter((name) => !store.unreadable.get(name)?.isTold)
  for (const name of names) {
    const entry = store.unreadable.get(name)
    if (entry) store.unreadable.set(name, { ...entry, isTold: true })
  }
  if (names.length) saveSecrets(store)
  return names
}

function decrypt(crypt: Crypt, text: unknown) {
  try {
    return crypt.decrypt(String(text))
  } catch {
    return undefined
  }
}

export function setSecret(store: Store, name: string, value: unknown, { standsIn = false } = {}) {
  if (!standsIn) {
    store.unreadable.delete(name)
    store.lostSecrets.delete(name)
  }
  const text = typeof value === 'string' ? value : value == null ? '' : JSON.stringify(value)
  if (text) store.secrets.set(name, text)
  else store.secrets.delete(name)
  saveSecrets(store)
}

function saveSecrets(store: Store) {
  const entries = new Map(store.unreadable)
  for (const [name, value] of store.secrets) {
    if (store.crypt) entries.set(name, { enc: store.crypt.encrypt(value) })
    // What stands in for a value that the keyring holds back lies beside it.
    else if (!ENCRYPTED_ONLY.includes(name)) entries.set(name, { ...entries.get(name), plain: value })
  }
  writeJsonAtomic(secretsFile(store), Object.fromEntries(entries), { mode: OWNER_ONLY })
}

/** Only those that have a field in the settings. */
export const lostKeys = ({ lostSecrets }: Store): string[] =>
  [...lostSecrets].filter((name) => SETTINGS_SECRETS.includes(name) || name.startsWith(SERVER_KEY))

export function secretsPresent(store: Store): Record<string, boolean> {
  const servers = [...store.secrets.keys()].filter((name) => name.startsWith(SERVER_KEY))
  return Object.fromEntries([...SHOWN, ...servers].map((name) => [name, store.secrets.has(name)]))
}
