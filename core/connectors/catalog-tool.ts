import { EVERY_CATEGORY, searchCatalog } from '../../common/connectors.ts'
import type { ToolDefinition } from '../../common/tools.ts'
import { catalogForTenant } from './catalog.ts'

export const catalogTool: ToolDefinition = {
  name: 'mcp_catalog',
  category: 'mcp',
  risk: 'read',
  description:
    'List installable MCP connectors from the built-in library (official servers for GitHub, docs, files, search, data). Use it to suggest a one-click add instead of asking the user for a URL or command.',
  parameters: { type: 'object', properties: { category: { type: 'string' }, query: { type: 'string' } } },
  label: () => 'MCP catalog',
  async run({ category, query }, { app }) {
    const found = searchCatalog(
      catalogForTenant(!!app.tenant),
      category || EVERY_CATEGORY,
      String(query ?? ''),
    )
    const rows = found.map(
      ({ checkedAt: _at, riskNote: _note, runtime: _runtime, keyHeader: _header, ...entry }) => {
        const { url = null, command = null, args = null } = entry
        return { ...entry, url, command, args }
      },
    )
    return JSON.stringify(rows, null, 1)
  },
}
