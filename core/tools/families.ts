import type { ToolDefinition } from '../../common/tools.ts'
import { agentTools } from './agents.ts'
import { browserTools } from './browser.ts'
import { cloudTools } from './cloud.ts'
import { compactionTools } from './compaction.ts'
import { deckTools } from './decks.ts'
import { documentTools } from './documents.ts'
import { fanOutTools } from './fan-out.ts'
import { knowledgeTools } from './knowledge.ts'
import { memoryTools } from './memory.ts'
import { pcTools } from './pc.ts'
import { promptLibraryTools } from './prompt-library.ts'
import { searchTools } from './search.ts'
import { sheetTools } from './sheets.ts'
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
  { tools: browserTools, use: 'browser', organisations: 'never' },
  { tools: pcTools, use: 'pc' },
  { tools: cloudTools, use: 'other' },
  { tools: memoryTools, use: 'memory' },
  { tools: knowledgeTools, use: 'memory' },
  { tools: searchTools, use: 'memory', agents: 'never' },
  { tools: sheetTools, use: 'documents' },
  { tools: documentTools, use: 'documents' },
  { tools: promptLibraryTools, use: 'other' },
  { tools: deckTools, use: 'documents', agents: 'always' },
  { tools: agentTools, use: 'agents', agents: 'never' },
  { tools: fanOutTools, use: 'other', agents: 'never', organisations: 'never' },
  { tools: compactionTools, use: 'web' },
]
