import { safeJson } from '../../../common/json.ts'
import { recall, remember } from '../../store/storage.ts'
import { useAppStore } from '../../store/store.ts'

const KEPT = 5

/** Two web users may share one browser. */
const key = () => `brennic-recent-searches:${useAppStore.getState().web?.user ?? 'local'}`

/** The last searches, the newest first. */
export function recentSearches(): string[] {
  const stored = safeJson<unknown>(recall(key()))
  return Array.isArray(stored) ? stored.filter((query) => typeof query === 'string').slice(0, KEPT) : []
}

export function rememberSearch(query: string): void {
  remember(key(), JSON.stringify([...new Set([query, ...recentSearches()])].slice(0, KEPT)))
}
