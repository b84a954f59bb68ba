import type { ConnectionInfo, McpServerConfig, McpStatus } from '../../../common/connectors.ts'
import type { ToolArgs } from '../../../common/tools.ts'
import type { Bench } from '../../start.ts'

/** Saves the connector as the only one, and connects it as a click does. */
export async function connect(bench: Bench, entry: McpServerConfig): Promise<ConnectionInfo> {
  await bench.put('/api/settings', { mcpServers: [entry] })
  return bench.post(`/api/mcp/${entry.id}/connect`)
}

export const statusOf = async (bench: Bench, id: string): Promise<McpStatus> =>
  (await bench.get('/api/mcp/health')).status.find((connector: McpStatus) => connector.id === id)

export const call = (bench: Bench, id: string, tool: string, args?: ToolArgs) =>
  bench.app.mcp.conns.get(id)!.call(tool, args)

export const slotsOf = (bench: Bench, id: string): string[] =>
  [...bench.app.store.secrets.keys()].filter((name) => name.startsWith(`mcp:${id}:`)).sort()
