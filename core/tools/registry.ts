import { HOST_ONLY_GROUPS } from '../../common/agents/agent.ts'
import type { App } from '../../common/app.ts'
import type { ModelInfo, ModelMessage } from '../../common/models/models.ts'
import type { ToolDefinition, ToolSummary } from '../../common/tools.ts'
import { isHostOnlyTool } from '../pc/tool-names.ts'
import { FAMILIES, type ToolFamily } from './families.ts'
import { fitTools } from './fit-tools.ts'

declare module '../../common/app.ts' {
  interface App {
    tools: ToolRegistry
  }
}

/** Whether a tool may exist in an organisation. */
const tenantToolAllowed = ({ name, category }: ToolDefinition) =>
  !isHostOnlyTool(name) && !HOST_ONLY_GROUPS.includes(category)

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

  /** The same, or other tools, as far as the model's window has room for them beside the conversation. */
  forWindow(
    info: ModelInfo,
    conversation: ModelMessage[],
    { tools = this.forMain(), wanted }: { tools?: ToolDefinition[]; wanted?: string[] } = {},
  ): ToolDefinition[] {
    return fitTools(tools, info, conversation, wanted)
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
    const tools = this.app.mcp.tools()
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
