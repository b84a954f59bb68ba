import { uid } from './ids.ts'
import { isRecord } from './records.ts'
import type { MemoryEntry, MemoryStatus } from './settings.ts'

export const STATUSES: MemoryStatus[] = ['draft', 'active', 'paused']

const orNull = <T>(value: unknown) => (value || null) as T | null

/** Brings a stored memory of any age into today's form; null for what holds no memory. */
export function normalizeEntry(raw: unknown, at = Date.now()): MemoryEntry | null {
  if (!isRecord(raw)) return null
  const text = String(raw.text || raw.fact || '').trim()
  if (!text) return null
  const createdAt = Number(raw.createdAt) || at
  const scope = raw.scope === 'project' ? 'project' : 'global'
  return {
    id: raw.id ? String(raw.id) : uid('m_'),
    text,
    createdAt,
    updatedAt: Number(raw.updatedAt) || createdAt,
    scope,
    projectId: scope === 'project' ? orNull(raw.projectId) : null,
    status: STATUSES.find((status) => status === raw.status) ?? 'active',
    proposedBy: raw.proposedBy === 'assistant' ? 'assistant' : 'user',
    sourceChatId: orNull(raw.sourceChatId),
    sourceChatTitle: String(raw.sourceChatTitle || ''),
    pinned: Boolean(raw.pinned),
    lastUsedAt: orNull(raw.lastUsedAt),
    useCount: Number(raw.useCount) || 0,
    owner: orNull(raw.owner),
  }
}
