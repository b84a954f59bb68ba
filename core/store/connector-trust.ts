import type { McpServerConfig } from '../../common/connectors.ts'

/** Which server an entry of the settings names. */
export const serverOf = ({ type, url, command, args = [] }: McpServerConfig): string =>
  JSON.stringify(type === 'stdio' ? [command, ...args] : [url])

/** How the names of a connector's tools begin. */
const beginningOf = (id: string) => `${id}__`.replace(/[^\w-]/g, '_')

/** The person has trusted the tools of one server. Another one under its name asks again. */
export function stillTrusted(tools: string[], before: McpServerConfig[], now: McpServerConfig[]): string[] {
  const servers = [before, now].map((list) => new Map(list.map((entry) => [entry.id, serverOf(entry)])))
  const ids = servers.flatMap((byId) => [...byId.keys()])
  const others = ids.filter((id) => servers[0].get(id) !== servers[1].get(id)).map(beginningOf)
  return tools.filter((name) => !others.some((beginning) => name.startsWith(beginning)))
}
