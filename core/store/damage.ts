import { relative } from 'node:path'
import type { App } from '../../common/app.ts'
import { takeUntoldSecrets } from './secrets.ts'

/** A data file that was set aside. */
export interface Damage {
  path: string
  aside: string
  /** What was sound in the file is still in use. */
  repaired?: boolean
}

const KEYS_LOCKED =
  'This PC has no unlocked keyring, so saved keys and sign-ins cannot be read. Unlock it and start Brennic AI again, or enter them anew.'

const KEYS_OF_ANOTHER_PC =
  'Some saved keys and passwords cannot be read here: they were encrypted on another PC or with an older keyring. Enter them anew in Settings.'

/** Tells the person what cannot be read. Most is found at the start, before any window listens. */
export function announceDamage({ store, events }: App): void {
  const announce = ({ path, aside, repaired }: Damage) => {
    const [name, kept] = [path, aside].map((file) => relative(store.dir, file))
    const text = repaired
      ? `A part of ${name} was damaged and has been left out. The file as it was is kept as ${kept} in the data folder.`
      : `${name} was damaged and could not be read. It is kept as ${kept} in the data folder.`
    events.tellPerson({ kind: 'bad', text })
  }
  store.tellDamage = announce
  for (const damage of store.untoldDamage.splice(0)) announce(damage)
  if (store.tenant) return
  if (!store.crypt) {
    if (store.lostSecrets.size) events.tellPerson({ kind: 'bad', text: KEYS_LOCKED })
  } else if (takeUntoldSecrets(store).length) events.tellPerson({ kind: 'bad', text: KEYS_OF_ANOTHER_PC })
}
