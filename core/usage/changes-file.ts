/**
 * The counters that have changed since `usage.json` was written, a line for each save. With thousands of chats that
 * file has megabytes, of which an answer changes a few hundred bytes.
 */

import { safeJson } from '../../common/json.ts'
import { isRecord } from '../../common/records.ts'
import { hasShape } from '../../common/shape.ts'
import type { UsageSnapshot } from '../../common/usage.ts'
import { readText } from '../system/read-text.ts'
import { SAVED_USAGE } from './shape.ts'

/** A snapshot with the maps that older files lack. */
export type Ledger = UsageSnapshot & Required<Pick<UsageSnapshot, 'days' | 'budgetNotified'>>

export type Changes = Pick<Ledger, 'total' | 'models' | 'chats' | 'swarms' | 'days' | 'budgetNotified'>

/**
 * Sets each counter to what it was last. A line that a kill has cut short is passed over, and so is one from before
 * the whole file: an earlier version of the program, which knows no changes, may have counted on meanwhile.
 */
export function addSavedChanges(usage: Ledger, path: string): void {
  for (const line of readText(path)?.split('\n') ?? []) {
    const changes = safeJson<Changes | null>(line, null)
    if (!isRecord(changes?.total) || !hasShape(SAVED_USAGE, changes)) continue
    if (changes.total.requests < usage.total.requests) continue
    usage.total = changes.total
    for (const name of ['models', 'chats', 'swarms', 'budgetNotified'] as const)
      Object.assign(usage[name], changes[name])
    for (const [owner, days] of Object.entries(changes.days ?? {}))
      Object.assign((usage.days[owner] ??= {}), days)
  }
}
