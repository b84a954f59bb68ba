import type { ToolDefinition } from '../../common/tools.ts'
import { compactionTools } from './compaction.ts'
import { pcTools } from './pc.ts'
import { webTools } from './web.ts'

export interface ToolFamily {
  tools: ToolDefinition[]
  /** What a model with a small window loses last, and what first. */
  use: (typeof USES)[number]
  /** By tool group unless it says otherwise. */
  agents?: 'always' | 'never'
  /** Without what `tenantToolAllowed` refuses, unless it says otherwise. */
  organisations?: 'whole' | 'never' | 'only'
}

/** From the most needed to the least. */
export const USES = ['web', 'pc', 'memory', 'documents', 'browser', 'agents', 'other'] as const

/** Every family of tools, in the order in which models are offered them. */
export const FAMILIES: ToolFamily[] = [
  { tools: webTools, use: 'web' },
  { tools: pcTools, use: 'pc' },
  { tools: compactionTools, use: 'web' },
]
