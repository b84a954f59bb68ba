import { join } from 'node:path'
import { isRecord, recordOf } from '../../common/records.ts'
import { DAY } from '../../common/time.ts'
import { readJson, writeJsonAtomic } from '../store/json.ts'
import type { Store } from '../store/store.ts'

const GRANT_DAYS = 30

/** A member's full access to the tools of an organisation. */
export interface Grant {
  grantedAt: number | null
  expiresAt: number
}

const fileOf = (store: Store) => join(store.dir, 'pc-grants.json')

/** The live grants by member. Those that have run out leave the file. */
export function readGrants(store: Store): Record<string, Grant> {
  let stored: unknown
  try {
    stored = readJson<unknown>(fileOf(store), {})
  } catch (error) {
    console.error('The grants cannot be read:', error)
  }
  const entries = Object.entries(recordOf(stored))
  const live = entries.flatMap(([owner, grant]) => {
    const expiresAt = isRecord(grant) ? Number(grant.expiresAt) : 0
    if (!isRecord(grant) || !(expiresAt > Date.now())) return []
    const grantedAt = typeof grant.grantedAt === 'number' ? grant.grantedAt : null
    return [[owner, { grantedAt, expiresAt }] as const]
  })
  const grants = Object.fromEntries(live)
  if (live.length < entries.length) {
    try {
      writeGrants(store, grants)
    } catch {}
  }
  return grants
}

export function writeGrants(store: Store, grants: Record<string, Grant>): void {
  writeJsonAtomic(fileOf(store), grants)
}

export function newGrant(): Grant {
  const grantedAt = Date.now()
  return { grantedAt, expiresAt: grantedAt + GRANT_DAYS * DAY }
}
