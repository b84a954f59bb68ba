import { DAY } from '../../common/time.ts'
import { dataFile } from '../store/data-file.ts'
import { EACH, maybe } from '../store/form.ts'
import type { Store } from '../store/store.ts'

const GRANT_DAYS = 30

/** A member's full access to the tools of an organisation. */
export interface Grant {
  grantedAt: number | null
  expiresAt: number
}

type Grants = Record<string, Grant>

const FORM = { [EACH]: { grantedAt: maybe(0), expiresAt: 0 } }

const fileOf = (store: Store) => dataFile<Grants>(store, 'pc-grants.json', FORM, () => ({}))

/** The live grants by member. Those that have run out leave the file. */
export function readGrants(store: Store): Grants {
  let stored: Grants = {}
  try {
    stored = fileOf(store).read()
  } catch (error) {
    console.error('The grants cannot be read:', error)
  }
  const live = Object.entries(stored).filter(([, { expiresAt }]) => expiresAt > Date.now())
  const grants = Object.fromEntries(live)
  try {
    if (live.length < Object.keys(stored).length) writeGrants(store, grants)
  } catch {}
  return grants
}

export const writeGrants = (store: Store, grants: Grants): void => fileOf(store).write(grants)

export function newGrant(): Grant {
  const grantedAt = Date.now()
  return { grantedAt, expiresAt: grantedAt + GRANT_DAYS * DAY }
}
