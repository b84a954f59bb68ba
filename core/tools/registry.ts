import type { App } from '../../common/app.ts'
import type { ToolCategory, ToolDefinition, ToolSummary } from '../../common/tools.ts'
import { compactionTools } from './compaction.ts'
import { pcTools } from './pc.ts'
import { PC_TOOL_NAMES } from './pc-tool-names.ts'
import { webTools } from './web.ts'

declare module '../../common/app.ts' {
  interface App {
    tools: ToolRegistry
    /** The connectors, with their tools of this moment. */
    mcp?: { tools(): ToolDefinition[] }
  }
}

export interface ToolFamily {
  tools: ToolDefinition[]
  /** What a model with a small window loses last, and what first. */
  use: Use
  /** By tool group unless it says otherwise. */
  agents?: 'always' | 'never'
  /** Without what `tenantToolAllowed` refuses, unless it says otherwise. */
  organisations?: 'whole' | 'never' | 'only'
}

/** From the most needed to the least. */
export const USES = ['web', 'pc', 'memory', 'documents', 'browser', 'agents', 'other'] as const
export type Use = (typeof USES)[number]

/** Every family of tools, in the order of the lists. */
export const FAMILIES: ToolFamily[] = [
  { tools: webTools, use: 'web' },
  { tools: pcTools, use: 'pc' },
  { tools: compactionTools, use: 'web' },
]

const BLOCKED_CATEGORIES: ToolCategory[] = ['pc', 'browser', 'signups']
const BLOCKED_NAMES = /^(browser|signup)_|vault|hermes|clipboard/i

/** Whether a tool may exist in an organisation: none that acts on the host's PC, browser or secrets may. */
export const tenantToolAllowed = ({ name, category }: ToolDefinition) =>
  !PC_TOOL_NAMES.includes(name) && !BLOCKED_CATEGORIES.includes(category) && !BLOCKED_NAMES.test(name)

/** Hands each caller its list of tools; every list is made afresh, since connectors come and go. */
export class ToolRegistry {
  app: App
  families: ToolFamily[]

  /** `extra` are tools that no family brings. */
  constructor(app: App, extra: ToolDefinition[] = []) {
    this.app = app
    const families = [{ tools: extra, use: 'other' as const }, ...FAMILIES]
    this.families = app.tenant ? families.flatMap(forOrganisation) : families.filter(isForHost)
  }

  /** The tools of a chat. */
  forMain(): ToolDefinition[] {
    return [...this.families.flatMap(({ tools }) => tools), ...this.mcpTools()]
  }

  /** An agent's tools, by tool group. `allow` names them one by one instead; an empty list means none. */
  forAgent(categories: string[], allow?: string[] | null): ToolDefinition[] {
    const pool = this.families.filter(({ agents }) => agents !== 'never')
    const always = new Set(pool.filter(({ agents }) => agents === 'always').flatMap(({ tools }) => tools))
    const tools = [...pool.flatMap(({ tools }) => tools), ...this.mcpTools()]
    if (allow) return tools.filter(({ name }) => allow.includes(name))
    return tools.filter((tool) => always.has(tool) || categories.includes(tool.category))
  }

  mcpTools(): ToolDefinition[] {
    const tools = this.app.mcp?.tools() ?? []
    return this.app.tenant ? tools.filter(tenantToolAllowed) : tools
  }

  /** What the interface learns of the tools. */
  catalog(): ToolSummary[] {
    return this.forMain().map(({ name, category, risk, description }) => ({
      name,
      category,
      risk: typeof risk === 'function' ? 'varies' : risk,
      description,
    }))
  }
}

const isForHost = ({ organisations }: ToolFamily) => organisations !== 'only'

function forOrganisation(family: ToolFamily): ToolFamily[] {
  if (family.organisations === 'never') return []
  if (family.organisations) return [family]
  return [{ ...family, tools: family.tools.filter(tenantToolAllowed) }]
}
