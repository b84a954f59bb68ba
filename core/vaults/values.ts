/** Where the values of logins lie: in Brenvault when this PC is set up for it, else among its own secrets. */
import type { App } from '../../common/app.ts'
import type { ValuePlace } from '../../common/credentials.ts'

const MAX_SLUG = 40
const MAX_ID = 48

export const isVaultName = (name: string): boolean => /^[A-Z][A-Z0-9_]{1,63}$/.test(name)

/** What is left of a text in the name of a value. */
export const slugOf = (text: string): string =>
  text
    .toUpperCase()
    .replace(/[^A-Z0-9]+/g, '_')
    .replace(/^_|_$/g, '')
    .slice(0, MAX_SLUG)

/** Many names have one slug: of a script other than Latin nothing is left. */
export function freeId({ brenvault }: App, stem: string, isTaken: (id: string) => unknown): string {
  for (let count = 1; ; count++) {
    const end = count > 1 ? `_${count}` : ''
    const id = stem.slice(0, MAX_ID - end.length) + end
    // The other PCs keep their passwords in the same vault, under names made in the same way.
    if (!isTaken(id) && !brenvault?.has(`${id}_PASSWORD`)) return id
  }
}

export const slotOf = (name: string) => `vault:${name}`

export async function vaultPut({ brenvault, store }: App, name: string, value: string): Promise<ValuePlace> {
  if (!isVaultName(name) || !brenvault?.isReady()) {
    store.setSecret(slotOf(name), value)
    return 'this PC'
  }
  await brenvault.put(name, value)
  // A value from before the vault was set up would be typed whenever the vault cannot be read.
  if (store.getSecret(slotOf(name))) store.setSecret(slotOf(name), '')
  return 'Brenvault'
}

/** The value; empty when there is none. */
export async function vaultGet({ brenvault, store }: App, name: string): Promise<string> {
  if (!name) return ''
  const shared = brenvault?.has(name) && (await brenvault.get(name).catch(() => ''))
  return shared || store.getSecret(slotOf(name)) || store.getSecret(name) || ''
}

/** Whether a value can be read on this PC. Old files hold the value in the place of its name. */
export const hasValue = ({ brenvault, store }: App, name: string): boolean =>
  !isVaultName(name) || !!brenvault?.has(name) || store.secrets.has(slotOf(name)) || store.secrets.has(name)

/** Deletes a value from both places, as far as they let it go. */
export async function vaultDelete({ brenvault, store }: App, name: string): Promise<void> {
  if (!isVaultName(name)) return
  await Promise.allSettled([brenvault?.remove(name), Promise.try(() => store.setSecret(slotOf(name), ''))])
}
