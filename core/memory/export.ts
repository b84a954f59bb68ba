import { filterMemories } from '../../common/memory.ts'
import type { MemoryEntry } from '../../common/settings.ts'

/** Drafts are left out: nobody has agreed to them yet. */
export function memoriesMarkdown(entries: MemoryEntry[]): string {
  const active = filterMemories(entries, { status: 'active' }).map(
    ({ text, scope, projectId }) => `- ${text} (${scope}${projectId ? `:${projectId}` : ''})`,
  )
  const paused = filterMemories(entries, { status: 'paused' }).map(
    ({ text, scope }) => `- ${text} (${scope})`,
  )
  const lines = ['# Memories', '', '## Active', '', active.join('\n') || '(none)']
  if (paused.length) lines.push('', '## Paused', '', ...paused)
  return lines.join('\n')
}
