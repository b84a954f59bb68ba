import type { ToolDefinition } from '../../common/tools.ts'
import { agentTools } from './agents.ts'
import { appLinkTools } from './app-links.ts'
import { artifactTools } from './artifacts.ts'
import { bidTools } from './bids.ts'
import { browserTools } from './browser.ts'
import { canvasTools } from './canvas.ts'
import { cloudTools } from './cloud.ts'
import { compactionTools } from './compaction.ts'
import { listLogins, vaultList } from './credentials.ts'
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
  /**
   * By `name` and `about` a model learns of a family that had no room in its request, and brings it in. One that reads
   * slowly gets the name alone.
   */
  name: string
  about: string
  tools: ToolDefinition[]
  /** Whoever calls one of its tools needs the others next. */
  comesWhole?: boolean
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
  {
    name: 'web',
    about: 'search the web, read pages',
    tools: webTools,
    use: 'web',
  },
  {
    name: 'browser',
    about: 'a real browser: open, click, fill in forms',
    // Whoever comes to a sign-in needs the name of the password.
    tools: [...browserTools, vaultList],
    use: 'browser',
    comesWhole: true,
    organisations: 'never',
  },
  {
    name: 'logins',
    about: 'which logins are saved',
    tools: [listLogins],
    use: 'browser',
    organisations: 'never',
  },
  {
    name: 'signups',
    about: 'open accounts on websites',
    tools: signupTools,
    use: 'other',
    organisations: 'never',
  },
  {
    name: 'pc',
    about: 'this PC: files, commands, apps, screen, mouse',
    tools: pcTools,
    use: 'pc',
    organisations: 'never',
  },
  {
    name: 'github_and_cloudflare',
    about: 'repositories, pull requests, domains',
    tools: cloudTools,
    use: 'other',
  },
  { name: 'memory', about: 'remember facts, people, playbooks; gallery', tools: memoryTools, use: 'memory' },
  {
    name: 'document_libraries',
    about: "the user's own document libraries",
    tools: knowledgeTools,
    use: 'memory',
  },
  {
    name: 'earlier_results',
    about: 'long results of earlier steps',
    tools: compactionTools,
    use: 'web',
  },
  { name: 'apps_and_games', about: 'live HTML apps, games, tools', tools: artifactTools, use: 'documents' },
  { name: 'sheets', about: 'calculate with CSV and Excel files', tools: sheetTools, use: 'documents' },
  { name: 'documents', about: 'make and edit Word, Excel, slides', tools: documentTools, use: 'documents' },
  { name: 'saved_prompts', about: 'the prompt library', tools: promptLibraryTools, use: 'other' },
  { name: 'tasks', about: 'to-do list', tools: taskTools, use: 'everyday' },
  {
    name: 'pc',
    about: "the user's linked PC: files, commands, screen",
    tools: linkPcTools,
    use: 'pc',
    organisations: 'only',
  },
  {
    name: 'presentations',
    about: 'design a presentation',
    tools: deckTools,
    use: 'documents',
    agents: 'always',
  },
  {
    name: 'agents',
    about: 'background agents and swarms',
    tools: agentTools,
    use: 'agents',
    agents: 'never',
  },
  {
    name: 'verify',
    about: 'check an answer against sources',
    tools: verifyTools,
    use: 'other',
    agents: 'never',
  },
  { name: 'tutor', about: 'lessons and quizzes', tools: tutorTools, use: 'other', agents: 'never' },
  { name: 'canvas', about: 'cards on a board', tools: canvasTools, use: 'other', agents: 'never' },
  {
    name: 'search',
    about: 'search earlier chats and files',
    tools: searchTools,
    use: 'memory',
    agents: 'never',
  },
  { name: 'workflows', about: 'run a saved pipeline', tools: workflowTools, use: 'other', agents: 'never' },
  {
    name: 'schedules',
    about: 'reminders, calendar, recurring jobs',
    tools: scheduleTools,
    use: 'everyday',
    agents: 'never',
  },
  {
    name: 'fan_out',
    about: 'many prompts, then a council',
    tools: fanOutTools,
    use: 'other',
    agents: 'never',
    organisations: 'never',
  },
  {
    name: 'tournament',
    about: 'answers compete',
    tools: tournamentTools,
    use: 'other',
    agents: 'never',
    organisations: 'never',
  },
  {
    name: 'focus_group',
    about: 'simulated users test a product',
    tools: focusGroupTools,
    use: 'other',
    agents: 'never',
    organisations: 'never',
  },
  { name: 'bids', about: 'answer a tender', tools: bidTools, use: 'other', agents: 'never' },
  { name: 'research', about: 'a long cited report', tools: deepResearchTools, use: 'other', agents: 'never' },
  {
    name: 'org_apps',
    about: "the organisation's apps",
    tools: appLinkTools,
    use: 'other',
    agents: 'never',
    organisations: 'never',
  },
  {
    name: 'media',
    about: 'make pictures and videos',
    tools: mediaTools,
    use: 'everyday',
    agents: 'never',
    organisations: 'never',
  },
  {
    name: 'narration',
    about: 'read a text into a sound file',
    tools: voiceTools,
    use: 'everyday',
    agents: 'never',
    organisations: 'never',
  },
  {
    name: 'websites',
    about: 'build and publish websites',
    tools: siteTools,
    use: 'other',
    agents: 'never',
    organisations: 'whole',
  },
]
