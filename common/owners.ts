import { notFound } from './errors.ts'
import type { WebUser } from './state.ts'

/** Whom a thing is shared with when the host shares it, and no organisation is named. */
export const DEFAULT_ORG = 'ravedudiri'

/** Anything that can belong to a web user. `org` is for what host and organisations keep in one file. */
export interface Owned {
  owner?: string | null
  org?: string | null
}

/**
 * Who asks: a member's e-mail address (the `owner` of a request or of a tool's context), or nothing for
 * whoever sees everything. With `org`, the records of other organisations are out of sight as well.
 */
export type Viewer = string | null | undefined | Owned

/** The `owner` of a request: the local window and the super administrator have none. */
export const ownerOf = (who?: WebUser | null): string | undefined => (who?.scoped ? who.user : undefined)

/** The member who owns a chat or an agent; none on the host, where the super administrator sees all. */
export const memberIn = (app: { tenant?: object }, owner?: string | null): string | undefined =>
  (app.tenant && owner) || undefined

/** Whether somebody may treat a record as theirs: on the host everybody, in an organisation only its owner. */
export const isOwnIn = (app: { tenant?: object }, record: Owned, user?: string | null): boolean =>
  !app.tenant || (!!user && record.owner === user)

/** Who sees what: a member what is theirs and what is `shared` with them, everybody else all. */
export function maySee(record: Owned, viewer: Viewer, shared = false): boolean {
  const { owner, org }: Owned = typeof viewer === 'string' ? { owner: viewer } : (viewer ?? {})
  if (org && record.org !== org) return false
  return !owner || shared || record.owner === owner
}

/** The record, or "Not found": what somebody may not see is not there for them. */
export function visible<T extends Owned>(record: T | null | undefined, viewer: Viewer): T {
  if (!record || !maySee(record, viewer)) throw notFound()
  return record
}
