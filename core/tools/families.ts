import type { ToolDefinition } from '../../common/tools.ts'
import { agentTools } from './agents.ts'
import { appLinkTools } from './app-links.ts'
import { artifactTools } from './artifacts.ts'
import { bidTools } from './bids.ts'
import { browserTools } from './browser.ts'
import { canvasTools } from './canvas.ts'
import { cloudTools } from './cloud.ts'
import { compactionTools } from './compaction.ts'
import { credentialTools } from './credentials.ts'
import { deckTools } from './decks.ts'
import { documentTools } from './documents.ts'
import { fanOutTools } from './fan-out.ts'
import { focusGroupTools } from './focus-groups.ts'
import { knowledgeTools } from './knowledge.ts'
import { linkPcTools } from './linked-pc.ts'
import { mediaTools } from './media.ts'
import { memoryTools } from './memory.ts'
import { pcTools } from './pc.ts'
import { promptLibraryTools } from './prompt-library.ts'
import { deepResearchTools } from './research.ts'
import { scheduleTools } from './schedules.ts'
import { searchTools } from './search.ts'
import { sheetTools } from './sheets.ts'
import { signupTools } from './signups.ts'
import { siteTools } from './sites.ts'
import { taskTools } from './tasks.ts'
import { tournamentTools } from './tournaments.ts'
import { tutorTools } from './tutor.ts'
import { verifyTools } from './verification.ts'
import { voiceTools } from './voice.ts'
import { webTools } from './web.ts'
import { workflowTools } from './workflows.ts'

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
export const USES = ['web', 'pc', 'memory', 'documents', 'browser', 'agents', 'everyday', 'other'] as const

/** Every family of tools, in the order in which models are offered them. */
export const FAMILIES: ToolFamily[] = [
  { tools: webTools, use: 'web' },
  { tools: browserTools, use: 'browser', organisations: 'never' },
  { tools: credentialTools, use: 'browser', organisations: 'never' },
  { tools: signupTools, use: 'other', organisations: 'never' },
  { tools: pcTools, use: 'pc' },
  { tools: cloudTools, use: 'other' },
  { tools: memoryTools, use: 'memory' },
  { tools: knowledgeTools, use: 'memory' },
  { tools: compactionTools, use: 'web' },
  { tools: artifactTools, use: 'documents' },
  { tools: sheetTools, use: 'documents' },
  { tools: documentTools, use: 'documents' },
  { tools: promptLibraryTools, use: 'other' },
  { tools: taskTools, use: 'everyday' },
  { tools: linkPcTools, use: 'pc', organisations: 'only' },
  { tools: deckTools, use: 'documents', agents: 'always' },
  { tools: agentTools, use: 'agents', agents: 'never' },
  { tools: verifyTools, use: 'other', agents: 'never' },
  { tools: tutorTools, use: 'other', agents: 'never' },
  { tools: canvasTools, use: 'other', agents: 'never' },
  { tools: searchTools, use: 'memory', agents: 'never' },
  { tools: workflowTools, use: 'other', agents: 'never' },
  { tools: scheduleTools, use: 'everyday', agents: 'never' },
  { tools: fanOutTools, use: 'other', agents: 'never', organisations: 'never' },
  { tools: tournamentTools, use: 'other', agents: 'never', organisations: 'never' },
  { tools: focusGroupTools, use: 'other', agents: 'never', organisations: 'never' },
  { tools: bidTools, use: 'other', agents: 'never' },
  { tools: deepResearchTools, use: 'other', agents: 'never' },
  { tools: appLinkTools, use: 'other', agents: 'never', organisations: 'never' },
  { tools: mediaTools, use: 'everyday', agents: 'never', organisations: 'never' },
  { tools: voiceTools, use: 'everyday', agents: 'never', organisations: 'never' },
  { tools: siteTools, use: 'other', agents: 'never', organisations: 'whole' },
]
