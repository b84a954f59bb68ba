import { HOST_ONLY_GROUPS } from '../../common/agents/agent.ts'
import type { App } from '../../common/app.ts'
import { cutEnd } from '../../common/text.ts'
import type { ToolDefinition, ToolSummary } from '../../common/tools.ts'
import type { ToolGroup } from '../context/choose-tools.ts'
import { isHostOnlyTool } from '../pc/tool-names.ts'
import { FAMILIES, type ToolFamily, USES } from './families.ts'
import { FIRST_TOOLS, withBrief } from './first-tools.ts'

/** Characters of what a connector says of itself. */
const ABOUT_LENGTH = 60

/** Whether a tool may exist in an organisation. */
const tenantToolAllowed = ({ name, category }: ToolDefinition) =>
  !isHostOnlyTool(name) && !HOST_ONLY_GROUPS.includes(category)

/** Hands each caller its list of tools; every list is made afresh, since connectors come and go. */
export class ToolRegistry {
  app: App
  families: ToolFamily[]
  /** Names of the tools that a model gets before any whole family, the most needed first. */
  first: string[]

  /** `extra` are tools that no family brings, or that take the place of its own: a model refuses two of one name. */
  constructor(app: App, extra: ToolDefinition[] = []) {
    this.app = app
    this.first = [...extra.map(({ name }) => name), ...FIRST_TOOLS]
    const isReplaced = ({ name }: ToolDefinition) => extra.some((tool) => tool.name === name)
    const own = FAMILIES.map((family) => ({
      ...family,
      tools: family.tools.filter((tool) => !isReplaced(tool)),
    }))
    const families = [{ name: 'extra', about: 'more tools', tools: extra, use: 'web' as const }, ...own]
    this.families = app.tenant
      ? families.flatMap(forOrganisation)
      : families.filter(isForHost).map(withBriefs)
  }

  /** The tools of a chat. */
  forMain(): ToolDefinition[] {
    return [...this.families.flatMap(({ tools }) => tools), ...this.mcpTools()]
  }

  /** The tools by family, the most needed first. Each connector is one: somebody has set it up to be used. */
  groups(tools: ToolDefinition[]): ToolGroup[] {
    const left = new Map(tools.map((tool) => [tool.name, tool]))
    const take = (names: string[]) =>
      names.flatMap((name) => {
        const tool = left.get(name)
        return tool && left.delete(name) ? tool : []
      })
    const ranked = this.families.toSorted((a, b) => USES.indexOf(a.use) - USES.indexOf(b.use))
    const ours = ranked.map((family) => ({ ...family, tools: take(family.tools.map(({ name }) => name)) }))
    const connectors = Map.groupBy(left.values(), ({ family }) => family?.name ?? 'connectors')
    const theirs = [...connectors].map(([name, tools]) => ({
      name,
      about: cutEnd(tools[0].family?.description ?? 'services that can be connected', ABOUT_LENGTH),
      tools,
      isConnector: true,
    }))
    const isRare = ({ use }: ToolFamily) => use === 'other'
    return [...ours.filter((family) => !isRare(family)), ...theirs, ...ours.filter(isRare)].filter(
      (group) => group.tools.length,
    )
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

const withBriefs = (family: ToolFamily): ToolFamily => ({ ...family, tools: family.tools.map(withBrief) })

const isForHost = ({ organisations }: ToolFamily) => organisations !== 'only'

function forOrganisation(family: ToolFamily): ToolFamily[] {
  if (family.organisations === 'never') return []
  if (family.organisations) return [family]
  return [{ ...family, tools: family.tools.filter(tenantToolAllowed) }]
}
