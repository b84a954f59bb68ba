import type { MemoryEntry, Settings } from '../../common/settings.ts'

const MAX_CHARACTERS = 6000

export interface MemoryScope {
  projectId?: string | null
  owner?: string | null
}

/** The remembered facts that may go into a prompt; each one that does counts as used. */
export function memoryBlock(settings: Settings, scope: MemoryScope): string {
  const lines: string[] = []
  let room = MAX_CHARACTERS
  for (const entry of eligible(settings.memory, scope)) {
    const line = `- ${entry.text}`
    if (lines.length && line.length + 1 > room) break
    lines.push(line.slice(0, MAX_CHARACTERS))
    room -= line.length + 1
    entry.lastUsedAt = Date.now()
    entry.useCount++
  }
  return lines.length ? `\n\n## Things you remember (approved memories)\n${lines.join('\n')}` : ''
}

function eligible(memory: MemoryEntry[], { projectId, owner }: MemoryScope): MemoryEntry[] {
  return memory
    .filter((entry) => entry.status === 'active' && entry.text)
    .filter((entry) => !owner || entry.owner === owner)
    .filter((entry) => entry.scope !== 'project' || (!!projectId && entry.projectId === projectId))
    .sort((a, b) => Number(b.pinned) - Number(a.pinned) || changedAt(b) - changedAt(a))
}

const changedAt = (entry: MemoryEntry) => entry.updatedAt || entry.createdAt
